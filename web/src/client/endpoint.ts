// Where the node's gRPC port is. The page comes from another address, and the node writes into it how
// its port is called, as in "https:50051". The page address can name another: `?grpc=7000` or
// `?grpc=https://node:7000`. The choice is kept.

const KEY = "kelbrant.grpc";

export interface Choice {
  origin: string;
  /** Another origin that the page address asks for, which nobody has confirmed. */
  unconfirmed?: string;
  /** Why a value was ignored. */
  notice?: string;
}

/** The protocol and the port of the node, as its page says. */
function ownPort(page: URL): [protocol: string, port: string] {
  const written = document.querySelector<HTMLMetaElement>("meta[name=node-port]")?.content;
  const [protocol = "", port = ""] = (written ?? "http:50051").split(":");
  return [page.protocol === "https:" ? "https" : protocol, port];
}

/** `value` is a port number, or an origin with its protocol. */
function originOf(value: string, page: URL): string | undefined {
  if (!value.includes("://")) {
    const port = /^\d{1,5}$/.test(value) ? Number(value) : 0;
    const [protocol] = ownPort(page);
    return port > 0 && port < 65536 ? `${protocol}://${page.hostname}:${port}` : undefined;
  }
  try {
    const url = new URL(value);
    return url.protocol === "http:" || url.protocol === "https:" ? url.origin : undefined;
  } catch {
    return undefined;
  }
}

function ownOrigin(page: URL): string {
  if (page.port === "") return page.origin;
  const [protocol, port] = ownPort(page);
  return `${protocol}://${page.hostname}:${port}`;
}

export function chooseEndpoint(page: URL, store: Storage): Choice {
  const asked = page.searchParams.get("grpc");
  const origin = asked ? originOf(asked, page) : undefined;
  const own = ownOrigin(page);
  if (asked === "" || origin === own) store.removeItem(KEY);
  const stored = store.getItem(KEY);
  const kept = (stored && originOf(stored, page)) || own;
  if (!asked) return { origin: kept };

  if (origin === undefined) {
    const notice = `“${asked}” is neither a port number nor an origin such as https://node:50051, so it was ignored.`;
    return { origin: kept, notice };
  }
  // Not used until confirmed: a malicious link could send the operator's signed calls elsewhere.
  return origin === kept ? { origin } : { origin: kept, unconfirmed: origin };
}

export function confirmEndpoint(origin: string, store: Storage): void {
  store.setItem(KEY, origin);
}
