// Pack CIDs as people see them: "b" and base32.

import { base32 } from "multiformats/bases/base32";

const SIZE = 36;
const PREFIX = [0x01, 0x55, 0x1e, 0x20]; // version 1, raw bytes, BLAKE3, 32 bytes

export function packCidText(cid: Uint8Array): string {
  return base32.encode(cid);
}

/** Throws a sentence that says what is wrong with the text. */
export function parsePackCid(input: string): Uint8Array {
  const text = input.trim();
  if (text === "") throw new Error("empty pack CID");
  const refusal = `pack CIDs are multibase base32 and start with "b" (got ${text.slice(0, 8)}…)`;
  if (!text.startsWith("b")) throw new Error(refusal);
  let cid: Uint8Array;
  try {
    cid = base32.decode(text);
  } catch {
    throw new Error(refusal);
  }
  if (cid.length !== SIZE) {
    throw new Error(`a pack CID is ${SIZE} bytes, this decodes to ${cid.length}`);
  }
  if (PREFIX.some((byte, at) => cid[at] !== byte)) {
    throw new Error(
      "not a CIDv1 raw/BLAKE3-256 pack CID — check you pasted a Radizezur CID and not another digest",
    );
  }
  return cid;
}
