// How turns are learned. That of a shard only the node knows that leads it.

import type { CallOptions } from "@connectrpc/connect";
import type { PipelineMemberBuild, PipelineStatusInfo } from "@schema/admin_inspect_pb";
import { time } from "../ui/format";
import { inspect } from "./clients";
import { leaderOf } from "./leader";
import { usePoll, type Poll } from "./live";
import { askAllNodes } from "./nodes";

function useLeaders<T extends { shardId: number }>(
  ask: (options: CallOptions) => Promise<T[]>,
  key = "",
): Poll<T[]> {
  return usePoll(
    3000,
    (options) =>
      askAllNodes(options, async (options, { nodeId }, cluster) => {
        const led = cluster.shards.filter((shard) => leaderOf(cluster, shard) === nodeId);
        return (await ask(options)).filter((each) =>
          led.some(({ shardId }) => shardId === each.shardId),
        );
      }),
    key,
  );
}

/** The models of each shard. */
export const usePipelines = () =>
  useLeaders(
    async (options) => (await inspect.getPipelineStatus({ allShards: true }, options)).shards,
  );

/** Whether each shard has taken up the configuration of the models. */
export const usePropagation = () =>
  useLeaders(
    async (options) => (await inspect.getConfigPropagation({ allShards: true }, options)).shards,
  );

/** The turns at work, and the first that wait; those of one group if it is named. */
export const useOperations = (groupId = "") =>
  useLeaders(async (options) => (await inspect.getMemoryOps({ groupId }, options)).ops, groupId);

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
