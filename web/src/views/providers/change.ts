// Changes of the model configuration. Each says which version it was made for, so that two operators
// do not undo each other's work.

import { Code, ConnectError } from "@connectrpc/connect";
import type { LlmConfig, LlmConfigAck } from "@schema/llm_config_pb";
import { useAction, type Action, type Poll } from "../../client/live";

// The version after the last change, which the polled configuration may not show yet.
let acknowledged = 0n;

export function latestVersion(config: Poll<LlmConfig>): bigint {
  const read = config.data?.version ?? 0n;
  return read > acknowledged ? read : acknowledged;
}

/**
 * An action that changes the configuration. `change` is given the version to name in its request,
 * and may be called with the one that the operator was looking at.
 */
export function useChange<Args extends unknown[]>(
  config: Poll<LlmConfig>,
  change: (baseVersion: bigint, ...args: Args) => Promise<Pick<LlmConfigAck, "version">>,
  seenVersion?: bigint,
): Action<Args> {
  return useAction(async (...args: Args) => {
    try {
      const { version } = await change(seenVersion ?? latestVersion(config), ...args);
      if (version > acknowledged) acknowledged = version;
    } catch (error) {
      if (ConnectError.from(error).code !== Code.Aborted) throw error;
      acknowledged = 0n;
      const said = ConnectError.from(error).rawMessage;
      const where = seenVersion === undefined ? "look at it" : "close this form, open it again";
      throw new ConnectError(
        `${said}. Somebody else has changed the configuration. It has been loaded again: ${where}, and repeat your change if you still want it.`,
        Code.Aborted,
      );
    } finally {
      config.refresh();
    }
  });
}
