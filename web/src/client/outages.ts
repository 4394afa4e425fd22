// The models that do not answer, as the node knows from its own calls.

import type { PipelineMemberBuild, PipelineStatusInfo } from "@schema/admin_inspect_pb";
import { time } from "../ui/format";

/** Whether it can be asked, and answers as far as is known. */
export const isReady = (member: PipelineMemberBuild) => member.ok && member.failingSinceUs === 0n;

/** A sentence for each model, though it may have several roles. */
export function outagesOf(shards: PipelineStatusInfo[]): string[] {
  const outages = shards
    .flatMap(({ members }) => members)
    .filter(({ failingSinceUs }) => failingSinceUs > 0n)
    .map(
      ({ profileId, failingSinceUs, error }) =>
        `The model ${profileId} has not answered since ${time(failingSinceUs)}: ${error}`,
    );
  return [...new Set(outages)];
}
