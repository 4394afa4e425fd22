import { models } from "../../client/clients";
import { outagesOf, usePipelines, usePropagation } from "../../client/learning";
import { usePoll } from "../../client/live";
import { ago, count } from "../../ui/format";
import { Badge, Card, Loaded, Notice, ViewHead } from "../../ui/parts";
import { Table } from "../../ui/table";
import { Embedder } from "./Embedder";
import { Providers } from "./Providers";
import { Roles } from "./Roles";

const INTERVAL = 5000;

export default function ProvidersView() {
  const config = usePoll(INTERVAL, (options) => models.getLlmConfig({}, options));
  const embedder = usePoll(INTERVAL, (options) => models.getEmbedderStatus({}, options));
  const reranker = usePoll(INTERVAL, (options) => models.getRerankerStatus({}, options));
  const learning = usePipelines();
  return (
    <>
      <ViewHead title="Providers" polls={[config, embedder]} />
      {learning.data &&
        outagesOf(learning.data).map((outage) => (
          <Notice key={outage} tone="warn">
            {outage}
          </Notice>
        ))}
      <Loaded poll={config} service="model configuration">
        {(data) => (
          <>
            <Providers config={config} data={data} />
            <Roles config={config} data={data} />
            <Embedder {...{ config, data, embedder, reranker }} />
            <Propagation />
          </>
        )}
      </Loaded>
    </>
  );
}

/** Whether a change has reached the shards. */
function Propagation() {
  const shards = usePropagation();
  return (
    <Card title="What the shards work with">
      <Loaded poll={shards}>
        {(shards) => (
          <Table
            name="providers.propagation"
            label="What the shards work with"
            rows={shards}
            rowKey={(shard) => shard.shardId}
            sort="Shard"
            columns={[
              { label: "Shard", value: (shard) => shard.shardId },
              {
                label: "Version",
                value: (shard) => shard.appliedVersion,
                show: (shard) =>
                  `${count(shard.appliedVersion)} of ${count(shard.latestReplicatedVersion)}`,
              },
              {
                label: "State",
                value: (shard) => shard.lastError,
                show: (shard) =>
                  shard.lastError ? (
                    <>
                      <Badge tone="warn">waiting</Badge> {shard.lastError}
                    </>
                  ) : shard.appliedVersion < shard.latestReplicatedVersion ? (
                    <Badge tone="warn">following</Badge>
                  ) : (
                    <Badge tone="good">in effect</Badge>
                  ),
              },
              {
                label: "Applied",
                value: (shard) => shard.lastAppliedAtUs,
                show: (shard) => ago(shard.lastAppliedAtUs),
              },
            ]}
          />
        )}
      </Loaded>
    </Card>
  );
}
