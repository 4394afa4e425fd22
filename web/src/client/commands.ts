// What a call asks for: the command that a grant must cover, and the packs and group it is about.

import type { DescMethod } from "@bufbuild/protobuf";
import type { Need } from "./grants";
import { packCidText } from "./packCid";

interface Service {
  /** Of the methods that need more than the rest. */
  commands: Record<string, string>;
  otherwise: string;
}

const PACK = "/memory/pack";

const SERVICES: Record<string, Service> = {
  AdminInspectService: { commands: {}, otherwise: "/admin" },
  SettingsService: { commands: { UpdateSetting: "/admin/settings" }, otherwise: "/admin" },
  LlmConfigService: {
    commands: { GetLlmConfig: "/admin", GetEmbedderStatus: "/admin" },
    otherwise: "/admin/llm",
  },
  LogService: {
    commands: { ClearLogs: "/admin/logs", TruncateLogs: "/admin/logs" },
    otherwise: "/admin",
  },
  PromptService: {
    commands: { UpdatePrompt: "/admin/prompts", ResetPrompt: "/admin/prompts" },
    otherwise: "/admin",
  },
  AdminService: {
    commands: { Revoke: "/admin/revoke", RotateNodeKey: "/admin/keys" },
    otherwise: "/admin",
  },
  PackService: {
    commands: {
      ExportPack: `${PACK}/export`,
      InstallPack: `${PACK}/install`,
      InstallPackFromUrl: `${PACK}/install`,
      MountPack: `${PACK}/mount`,
      UnmountPack: `${PACK}/mount`,
      PrepareMountUpdate: `${PACK}/mount`,
      ConfirmMountUpdate: `${PACK}/mount`,
      ForkPack: `${PACK}/fork`,
      RemovePack: `${PACK}/delete`,
    },
    otherwise: `${PACK}/read`,
  },
  QueryService: {
    commands: { Search: "/memory/search", Generate: "/inference/generate" },
    otherwise: "/memory",
  },
};

/** Nothing for a call that carries no invocation. */
export function requiredCommand(method: DescMethod): string | undefined {
  const service = SERVICES[method.parent.name];
  return service && (service.commands[method.name] ?? service.otherwise);
}

/** Whether it wants a grant for a single group. Others concern the whole cluster. */
export function isForGroup(method: DescMethod): boolean {
  return requiredCommand(method)?.startsWith("/memory") ?? false;
}

/** The fields that say what a request is about, wherever they occur. */
interface Subject {
  groupId?: string;
  groupIds?: string[];
  recipientGroupId?: string;
  sourceGroupId?: string;
  params?: Record<string, unknown>;
  packCid?: Uint8Array;
  expectedPackCid?: Uint8Array;
  basePackCid?: Uint8Array;
  targetPackCid?: Uint8Array;
}

export interface CallSubject {
  group?: string;
  /** By the names under which grants speak of them. */
  packs: Record<string, Uint8Array>;
}

export function subjectOf(request: object): CallSubject {
  const said = request as Subject;
  const parameter = said.params?.["group_id"];
  const group =
    said.groupId ||
    said.groupIds?.[0] ||
    said.recipientGroupId ||
    said.sourceGroupId ||
    (typeof parameter === "string" ? parameter : undefined);
  const packs: Record<string, Uint8Array | undefined> = said.basePackCid?.length
    ? { base_pack_cid: said.basePackCid, target_pack_cid: said.targetPackCid }
    : { pack_cid: [said.packCid, said.expectedPackCid, said.targetPackCid].find((c) => c?.length) };
  return {
    ...(group ? { group } : {}),
    packs: Object.fromEntries(
      Object.entries(packs).filter((entry): entry is [string, Uint8Array] => !!entry[1]?.length),
    ),
  };
}

export function needOf(command: string, { group, packs }: CallSubject): Need {
  const { pack_cid, base_pack_cid, target_pack_cid } = packs;
  return {
    command,
    ...(group ? { group } : {}),
    ...(pack_cid ? { pack: packCidText(pack_cid) } : {}),
    ...(base_pack_cid && target_pack_cid
      ? { packPair: [packCidText(base_pack_cid), packCidText(target_pack_cid)] }
      : {}),
  };
}
