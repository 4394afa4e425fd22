// Who the operator is to the node: whether it asks for signed calls at all, this browser's key, and
// the grants it has.

import type { ConnectError } from "@connectrpc/connect";
import { fromBase64, toBase64 } from "./base64";
import { chooseEndpoint } from "./endpoint";
import type { Grant, Need } from "./grants";
import { generateKeypair, identityOf, type Identity } from "./invocation";
import { Store } from "./store";

const IDENTITY = "kelbrant-admin-identity";
const GRANTS = "kelbrant-admin-delegation";

/** How the node answers unsigned calls. */
export type Access =
  | { kind: "connecting" }
  | { kind: "open" }
  | { kind: "gated" }
  | { kind: "unreachable"; reason: string };

export interface SignInWish extends Need {
  /** Why a call was refused. */
  reason?: string;
  /** What was imported just now, and does not cover the wish. */
  imported?: Grant;
}

function readGrants(): Grant[] {
  try {
    const stored = JSON.parse(localStorage.getItem(GRANTS) ?? "[]") as Grant | Grant[];
    return Array.isArray(stored) ? stored : [stored];
  } catch {
    return [];
  }
}

export const endpoint = chooseEndpoint(new URL(location.href), localStorage);
export const access = new Store<Access>({ kind: "connecting" });
export const grants = new Store<Grant[]>(readGrants());

/** Set while the sign-in screen stands in place of the view. */
export const signIn = new Store<SignInWish | null>(null);

/** The grant that a refused call about a group lacked, by its error, to be imported beside it. */
export const wanting = new WeakMap<ConnectError, Need>();

export function saveGrants(changed: Grant[]): void {
  localStorage.setItem(GRANTS, JSON.stringify(changed));
  grants.set(changed);
}

/** Forgets the grants, and with the page also what was read with them. */
export function logOut(): void {
  localStorage.removeItem(GRANTS);
  location.reload();
}

// Another tab has imported a grant, or logged out.
addEventListener("storage", ({ key, newValue }) => {
  if (key !== GRANTS) return;
  if (newValue === null) location.reload();
  else grants.set(readGrants());
});

let identity: Identity | undefined;

/** Created once for a browser, and kept. */
export function deviceIdentity(): Identity {
  if (identity) return identity;
  try {
    const stored = JSON.parse(localStorage.getItem(IDENTITY) ?? "") as { secret: string };
    identity = identityOf(fromBase64(stored.secret));
  } catch {
    identity = generateKeypair();
    const stored = { did: identity.did, secret: toBase64(identity.secret) };
    localStorage.setItem(IDENTITY, JSON.stringify(stored));
  }
  return identity;
}
