import { Component, useEffect, useState, type ReactNode } from "react";
import { inspect, pushProofs, quietly } from "../client/clients";
import { confirmEndpoint } from "../client/endpoint";
import { live, useAction, usePoll } from "../client/live";
import { access, deviceIdentity, endpoint, grants, logOut, signIn } from "../client/session";
import { useStore } from "../client/store";
import { Dialog } from "../ui/dialog";
import { Button } from "../ui/form";
import { Empty, Notice } from "../ui/parts";
import { VIEWS, viewOf } from "../views";
import { linkTo, useRoute } from "./route";
import { SignIn } from "./SignIn";
import { Unreachable } from "./Unreachable";

export function App() {
  const reached = useStore(access);
  const held = useStore(grants);
  const wish = useStore(signIn);
  if (reached.kind === "connecting") {
    return (
      <main className="alone">
        <p role="status">Connecting to node…</p>
      </main>
    );
  }
  return (
    <>
      <ForeignEndpoint />
      {reached.kind !== "open" && held.length === 0 ? (
        <main className="alone">
          {endpoint.notice && <Notice tone="warn">{endpoint.notice}</Notice>}
          <SignIn wish={wish ?? { command: "/admin" }} />
        </main>
      ) : (
        <Console />
      )}
    </>
  );
}

function Console() {
  const reached = useStore(access);
  const route = useRoute();
  const wish = useStore(signIn);
  const view = VIEWS.find(({ id }) => id === route.view) ?? VIEWS[0];
  const View = viewOf(view.id);
  // In a narrow window the list of views is a menu that opens and closes.
  const [isMenuOpen, setMenuOpen] = useState(false);
  // The wish goes with the view whose calls it is about, and no sooner: that would ask again.
  useEffect(() => () => signIn.set(null), [view.id]);
  return (
    <div className="console">
      <Header>
        <Button
          className="menu-button"
          aria-expanded={isMenuOpen}
          aria-controls="views"
          onClick={() => setMenuOpen(!isMenuOpen)}
        >
          ☰ Views
        </Button>
      </Header>
      <nav id="views" aria-label="Views" className={isMenuOpen ? "open" : undefined}>
        {VIEWS.map(({ id, label }) => (
          <a
            key={id}
            href={linkTo(id)}
            aria-current={id === view.id && !wish ? "page" : undefined}
            onClick={() => {
              if (id === view.id) signIn.set(null);
              setMenuOpen(false);
            }}
          >
            {label}
          </a>
        ))}
      </nav>
      <main className="stack" key={view.id}>
        {endpoint.notice && <Notice tone="warn">{endpoint.notice}</Notice>}
        {reached.kind === "unreachable" && !wish && <Unreachable reason={reached.reason} />}
        {wish ? (
          <SignIn wish={wish} />
        ) : View ? (
          <Guarded>
            <View />
          </Guarded>
        ) : (
          <Empty title={`${view.label} is not part of this build.`} />
        )}
      </main>
      <Builds />
    </div>
  );
}

/** A fault in a view leaves the rest of the console as it is. */
class Guarded extends Component<{ children: ReactNode }> {
  override state: { fault?: unknown } = {};
  static getDerivedStateFromError = (fault: unknown) => ({ fault });
  override render() {
    if (!("fault" in this.state)) return this.props.children;
    return (
      <Notice tone="bad">
        This view has failed, and works again once the page is reloaded: {String(this.state.fault)}
      </Notice>
    );
  }
}

function Header({ children }: { children: ReactNode }) {
  const isLive = useStore(live);
  const reached = useStore(access);
  const held = useStore(grants);
  const push = useAction(() => {
    const proofs = held.flatMap((grant) => grant.proofs ?? []);
    return pushProofs([...new Map(proofs.map((proof) => [proof.cid, proof])).values()]);
  });
  const isOpen = reached.kind === "open";
  const { did } = deviceIdentity();
  return (
    <header className="bar-top">
      {children}
      <a className="name" href={linkTo("overview")}>
        kelb·rant
      </a>
      <span className="weak node-host">{new URL(endpoint.origin).host}</span>
      <span className="row">
        <Button aria-pressed={!isLive} onClick={() => live.set(!isLive)}>
          {isLive ? "● Live" : "❚❚ Paused"}
        </Button>
        {isOpen ? (
          <span className="badge" title="This node has no custodian: it serves everybody.">
            Open access
          </span>
        ) : (
          <>
            <Button onClick={() => signIn.set({ command: "/admin" })} title={did}>
              <span className="mono">{did.slice(8, 18)}…</span>
            </Button>
            <Button disabled={push.isRunning} onClick={() => void push.run()}>
              {push.error ? "Push failed" : "Push proofs"}
            </Button>
            <Button onClick={logOut}>Log out</Button>
          </>
        )}
      </span>
    </header>
  );
}

/** The versions of the program that run on the nodes. */
function Builds() {
  const cluster = usePoll(15_000, (options) =>
    inspect.getClusterStatus({}, { ...options, ...quietly() }),
  );
  const builds = [...new Set(cluster.data?.nodes.map((node) => node.build).filter(Boolean))];
  return (
    <footer className="weak small">
      {builds.length > 1
        ? `console build: ${builds.length} versions running (rolling upgrade) — see Cluster Status`
        : builds[0]}
    </footer>
  );
}

/** Asks the operator whether to trust a node address that came with the page's link. */
function ForeignEndpoint() {
  const [asked, setAsked] = useState(endpoint.unconfirmed);
  if (!asked) return null;
  const use = () => {
    confirmEndpoint(asked, localStorage);
    // Reloads without the parameter, so that the stored choice is used.
    const page = new URL(location.href);
    page.searchParams.delete("grpc");
    location.replace(page);
  };
  return (
    <Dialog
      title="Connect to another node?"
      onClose={() => setAsked(undefined)}
      onSubmit={use}
      actions={
        <Button look="primary" type="submit">
          Connect to it
        </Button>
      }
    >
      <p>
        The address of this page asks the console to work with the node at <code>{asked}</code>. It
        would get what you type, and calls signed with your rights, which it could repeat elsewhere.
      </p>
      <p>
        Connect only if you know what is there. Otherwise the console stays with {endpoint.origin}.
      </p>
    </Dialog>
  );
}
