// The sign-in redirects to a local address where nothing listens. The operator copies that address
// here, and the node exchanges the code in it for tokens.

import { sha256 } from "@noble/hashes/sha2";
import type { LlmConfig } from "@schema/llm_config_pb";
import { useState } from "react";
import { toBase64 } from "../../client/base64";
import { models } from "../../client/clients";
import type { Poll } from "../../client/live";
import { Dialog } from "../../ui/dialog";
import { Button, TextArea } from "../../ui/form";
import { Problem } from "../../ui/parts";
import { useChange } from "./change";

const AUTHORIZE = "https://auth.openai.com/oauth/authorize";
const CLIENT_ID = "app_EMoamEEZ73f0CkXaXp7hrann";
const REDIRECT = "http://localhost:1455/auth/callback";

const toBase64Url = (bytes: Uint8Array) =>
  toBase64(bytes).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");

const random = () => toBase64Url(crypto.getRandomValues(new Uint8Array(32)));

function newSignIn() {
  const [verifier, state] = [random(), random()];
  const address = new URL(AUTHORIZE);
  address.search = new URLSearchParams({
    response_type: "code",
    client_id: CLIENT_ID,
    redirect_uri: REDIRECT,
    scope: "openid profile email offline_access",
    code_challenge: toBase64Url(sha256(new TextEncoder().encode(verifier))),
    code_challenge_method: "S256",
    state,
  }).toString();
  return { verifier, state, address: address.href };
}

/** The code in the address on which the sign-in ended. Throws a sentence if it has none. */
function codeIn(pasted: string, state: string): string {
  let answer: URLSearchParams;
  try {
    answer = new URL(pasted.trim()).searchParams;
  } catch {
    throw new Error(`Paste the whole address, which begins with ${REDIRECT}.`);
  }
  const refusal = answer.get("error_description") ?? answer.get("error");
  if (refusal) throw new Error(`The sign-in was refused: ${refusal}`);
  if (answer.get("state") !== state) {
    throw new Error("This address belongs to another sign-in. Sign in again with the link above.");
  }
  const code = answer.get("code");
  if (!code) throw new Error("There is no code in this address.");
  return code;
}

export function ChatGptSignIn(props: {
  config: Poll<LlmConfig>;
  providerId: string;
  onClose: () => void;
}) {
  const [signIn] = useState(newSignIn);
  const [pasted, setPasted] = useState("");
  const completing = useChange(props.config, (baseVersion) =>
    models.completeChatGptLogin({
      providerId: props.providerId,
      code: codeIn(pasted, signIn.state),
      codeVerifier: signIn.verifier,
      redirectUri: REDIRECT,
      baseVersion,
    }),
  );
  return (
    <Dialog
      title="Sign in with ChatGPT"
      onClose={props.onClose}
      onSubmit={async () => (await completing.run()) && props.onClose()}
      actions={
        <Button look="primary" type="submit" disabled={completing.isRunning || !pasted.trim()}>
          Finish
        </Button>
      }
    >
      <p>
        1.{" "}
        <a href={signIn.address} target="_blank" rel="noreferrer">
          Sign in at OpenAI
        </a>
        , in a new window.
      </p>
      <p>
        2. It ends on a page that cannot be shown, at an address that begins with{" "}
        <code>{REDIRECT}</code>. Copy that address and paste it here.
      </p>
      <TextArea label="Address" rows={3} value={pasted} onChange={setPasted} />
      <Problem error={completing.error} />
    </Dialog>
  );
}
