// What the dialogs of this view share.

import type { InstalledPack, PackMount } from "@schema/pack_pb";
import { forGroup, packs } from "../../client/clients";
import { packCidText, parsePackCid } from "../../client/packCid";
import { hex } from "../../ui/format";

/** A pack that the group has mounted. */
export interface Mounted {
  cid: string;
  mount: PackMount;
  /** Missing while the node still reads the pack in. */
  pack: InstalledPack | undefined;
}

/** Follows the pages of a list. */
async function allOf<T>(
  page: (pageToken: Uint8Array) => Promise<{ items: T[]; nextPageToken: Uint8Array }>,
): Promise<T[]> {
  const all: T[] = [];
  let token = new Uint8Array();
  do {
    const { items, nextPageToken } = await page(token);
    all.push(...items);
    token = new Uint8Array(nextPageToken);
  } while (token.length > 0);
  return all;
}

export async function listMounted(groupId: string, signal?: AbortSignal): Promise<Mounted[]> {
  const options = { ...forGroup(groupId), ...(signal && { signal }) };
  const installed = await allOf(async (pageToken) => {
    const page = await packs.listPacks({ pageToken }, options);
    return { items: page.packs, nextPageToken: page.nextPageToken };
  });
  const mounts = await allOf(async (pageToken) => {
    const page = await packs.listMounts({ groupId, pageToken }, options);
    return { items: page.mounts, nextPageToken: page.nextPageToken };
  });
  const byCid = new Map(installed.map((pack) => [packCidText(pack.packCid), pack]));
  return mounts.map((mount) => {
    const cid = packCidText(mount.packCid);
    return { cid, mount, pack: byCid.get(cid) };
  });
}

export function titleOf(pack: InstalledPack | undefined, cid: string): string {
  return pack ? `${pack.title || "Untitled"} ${pack.semanticVersion}` : `${cid.slice(0, 12)}…`;
}

/** An idempotency key: repeating an operation under the same name does no harm. */
export function newOperation(): string {
  return `console-${hex(crypto.getRandomValues(new Uint8Array(8)))}`;
}

/** What is typed into a field for a CID, and what is wrong with it. */
export function readCid(text: string): { cid?: Uint8Array; problem?: string } {
  if (text.trim() === "") return {};
  try {
    return { cid: parsePackCid(text) };
  } catch (error) {
    return { problem: (error as Error).message };
  }
}
