// How turns are learned. That of a shard only the node knows that leads it.

import type { CallOptions } from "@connectrpc/connect";
import type {
  MemoryOpInfo,
  PipelineMemberBuild,
  PipelineStatusInfo,
} from "@schema/admin_inspect_pb";
import { time } from "../ui/format";
import { inspect } from "./clients";
import { usePoll, type Poll } from "./live";
import { askAllNodes } from "./nodes";

function askLeaders<T extends { shardId: number }>(
  options: CallOptions,
  ask: (options: CallOptions) => Promise<T[]>,
): Promise<T[]> {
  return askAllNodes(options, async (options, { leadsShards }) =>
    (await ask(options)).filter(({ shardId }) => leadsShards.includes(shardId)),
  );
}

/** The models of each shard. */
export function usePipelines(): Poll<PipelineStatusInfo[]> {
  return usePoll(5000, (options) =>
    askLeaders(
      options,
      async (options) => (await inspect.getPipelineStatus({ allShards: true }, options)).shards,
    ),
  );
}

/** The turns at work, and the first that wait; those of one group if it is named. */
export function useOperations(groupId = ""): Poll<MemoryOpInfo[]> {
  return usePoll(
    3000,
    (options) =>
      askLeaders(
        options,
        async (options) => (await inspect.getMemoryOps({ groupId }, options)).ops,
      ),
    groupId,
  );
}

/** Whether it can be asked, and answers as far as is known. */
export const isReady = (member: PipelineMemberBuild) => member.ok && member.failingSinceUs === 0n;

/** A sentence for each model that does not answer, as the nodes know from their own calls. */
export function outagesOf(shards: PipelineStatusInfo[]): string[] {
  const failing = shards
    .flatMap(({ members }) => members)
    .filter(({ failingSinceUs }) => failingSinceUs > 0n)
    .sort((a, b) => Number(b.failingSinceUs - a.failingSinceUs));
  // The earliest of each.
  const models = new Map(failing.map((member) => [member.profileId, member]));
  return [...models.values()].map(
    ({ profileId, failingSinceUs, error }) =>
      `The model ${profileId} has not answered since ${time(failingSinceUs)}: ${error}`,
  );
}
