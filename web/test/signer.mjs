// The console's signer gives the bytes of the C++ library: src/authz/proofs/invocation_test.cc makes the same
// invocation, and expects the same hash.

import { blake3 } from "@noble/hashes/blake3";
import { equal } from "./browser.mjs";
import { bundled } from "./bundled.mjs";

const { identityOf, signInvocationWithBytes } = await bundled(
  'export * from "./src/client/invocation.ts";',
);

const filled = (head, letter) =>
  Uint8Array.from([...head, ...Array(32).fill(letter.charCodeAt(0))]);
const call = {
  subject: "did:kelbrant:group:7",
  command: "/memory/pack/read",
  arguments: { group_id: "home", pack_cid: filled([0x01, 0x55, 0x1e, 0x20], "c") },
  proofs: [filled([0x01, 0x71, 0x12, 0x20], "p")],
};
const identity = identityOf(Uint8Array.from({ length: 32 }, (_, at) => at + 1));
const nonce = new TextEncoder().encode("n".repeat(12));
const invocation = signInvocationWithBytes(identity, call, 1_800_000_000, nonce);
equal(
  Buffer.from(blake3(invocation)).toString("hex"),
  "3b0fcef13b8862eb5ceb7acf683c0b3236bc6186e4b0b35207ced7fd5bbbeea7",
);
