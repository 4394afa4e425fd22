// The sign-in screen. The browser has a key, for which the custodian signs a grant; the operator
// pastes that grant here.

import { useState } from "react";
import { pushProofs } from "../client/clients";
import { chooseGrant, delegateToFile, readGrant, withGrant } from "../client/grants";
import { useAction } from "../client/live";
import {
  access,
  deviceIdentity,
  grants,
  saveGrants,
  signIn,
  type SignInWish,
} from "../client/session";
import { useStore } from "../client/store";
import { Button, TextArea } from "../ui/form";
import { Badge, Card, CopyButton, Id, Notice, Problem } from "../ui/parts";
import { Unreachable } from "./Unreachable";

export function SignIn({ wish }: { wish: SignInWish }) {
  const reached = useStore(access);
  const held = useStore(grants);
  const [pasted, setPasted] = useState("");
  const { did } = deviceIdentity();
  const command = delegateToFile(did, wish);
  const importing = useAction(async () => {
    const grant = readGrant(pasted, did);
    await pushProofs(grant.proofs ?? []);
    saveGrants(withGrant(held, grant));
    setPasted("");
    signIn.set(chooseGrant([grant], wish) ? null : { ...wish, reason: undefined, imported: grant });
  });

  return (
    <div className="sign-in stack">
      <h1>Operator access</h1>
      {reached.kind === "unreachable" ? (
        <Unreachable reason={reached.reason} />
      ) : (
        wish.reason && <Notice tone="warn">The node refused a call: {wish.reason}</Notice>
      )}
      {wish.imported && (
        <Notice tone="good">
          Imported: it grants {wish.imported.command}
          {wish.imported.group && ` for ${wish.imported.group}`}
          {chooseGrant([wish.imported], { command: "/memory/search" }) &&
            ", and so opens the views about that memory, such as Search"}
          . This view needs {wish.command}
          {wish.group && ` for ${wish.group}`}.
        </Notice>
      )}
      <p>
        {reached.kind === "unreachable"
          ? "If the node has a custodian, it will serve only callers with a grant."
          : "This node serves only callers with a grant from its custodian."}{" "}
        This browser has a key of its own: <Id length={28}>{did}</Id>
      </p>
      <Card title="1. Ask the custodian to run this" actions={<CopyButton text={command} />}>
        <pre className="code" data-testid="delegate">
          {command}
        </pre>
      </Card>
      <Card title="2. Paste the file that it writes">
        <TextArea
          label="Delegation"
          rows={6}
          value={pasted}
          onChange={setPasted}
          placeholder='{ "subject": …, "command": …, "delegations": […] }'
        />
        <Problem error={importing.error} />
        <div className="row">
          <Button
            look="primary"
            disabled={importing.isRunning || pasted.trim() === ""}
            onClick={() => void importing.run()}
          >
            Import
          </Button>
          {held.length > 0 && <Button onClick={() => signIn.set(null)}>Back</Button>}
        </div>
      </Card>
      {held.length > 0 && (
        <Card title="Grants of this browser">
          <ul className="plain-list">
            {held.map((grant) => (
              <li key={grant.proofCids.join()} className="row">
                <Badge tone="accent">{grant.command}</Badge>
                {grant.group ?? grant.subject}
                {!grant.proofs && <span className="weak">proofs not held</span>}
              </li>
            ))}
          </ul>
        </Card>
      )}
    </div>
  );
}
