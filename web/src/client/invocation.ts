// Signing calls. A caller proves each call with a token of its own; docs/authorization.md describes
// its bytes.

import { encode } from "@ipld/dag-cbor";
import { ed25519 } from "@noble/curves/ed25519";
import { CID } from "multiformats/cid";
import { base58btc } from "multiformats/bases/base58";

/** The device's key. The secret never leaves the browser. */
export interface Identity {
  did: string;
  secret: Uint8Array;
}

export interface Call {
  subject: string;
  command: string;
  arguments: Record<string, string | Uint8Array>;
  /** The CIDs of the delegations that allow the call, the custodian's first. */
  proofs: Uint8Array[];
}

const ED25519_KEY = [0xed, 0x01];
const SIGNATURE_KIND = Uint8Array.of(0x34, 0x01, 0xed, 0x01, 0xed, 0x01, 0x13, 0x71);

export function identityOf(secret: Uint8Array): Identity {
  const key = ed25519.getPublicKey(secret);
  return { secret, did: `did:key:${base58btc.encode(Uint8Array.of(...ED25519_KEY, ...key))}` };
}

export function generateKeypair(): Identity {
  return identityOf(ed25519.utils.randomPrivateKey());
}

/** The token for a call; it expires after the given second since 1970. */
export function signInvocationWithBytes(
  identity: Identity,
  call: Call,
  expires: number,
  nonce = crypto.getRandomValues(new Uint8Array(12)),
): Uint8Array {
  const fields = {
    iss: identity.did,
    sub: call.subject,
    cmd: call.command,
    arg: call.arguments,
    prf: call.proofs.map((proof) => CID.decode(proof)),
    exp: expires,
    nonce,
  };
  const signature = ed25519.sign(encode(fields), identity.secret);
  return encode([signature, { h: SIGNATURE_KIND, "ucan/inv@1.0.0-rc.1": fields }]);
}
