import {
  ModelStructuredMode,
  ProviderKind,
  type LlmConfig,
  type Provider,
} from "@schema/llm_config_pb";
import { useState } from "react";
import { models } from "../../client/clients";
import { useAction, type Poll } from "../../client/live";
import { Dialog } from "../../ui/dialog";
import { ago, counted, enumName } from "../../ui/format";
import { Button, Checkbox, TextField } from "../../ui/form";
import { Badge, Card, Empty, Facts, Notice, Problem } from "../../ui/parts";
import { Table } from "../../ui/table";
import { useChange } from "./change";
import { ChatGptSignIn } from "./ChatGptSignIn";
import { kindOf } from "./kinds";
import { ProviderForm } from "./ProviderForm";

export function Providers({ config, data }: { config: Poll<LlmConfig>; data: LlmConfig }) {
  const [isAdding, setAdding] = useState(false);
  return (
    <>
      {data.providers.length === 0 && (
        <Card>
          <Empty title="No provider yet">
            <p>
              Turns are kept, but nothing is learned from them, and no search finds them: both need
              a language model and an embedder. Add a provider to begin.
            </p>
          </Empty>
        </Card>
      )}
      {data.providers.map((provider) => (
        <ProviderCard key={provider.id} config={config} provider={provider} />
      ))}
      <div>
        <Button
          look={data.providers.length === 0 ? "primary" : undefined}
          onClick={() => setAdding(true)}
        >
          Add a provider
        </Button>
      </div>
      {isAdding && <ProviderForm config={config} onClose={() => setAdding(false)} />}
    </>
  );
}

type Opened = "form" | "removal" | "sign-in" | undefined;

function ProviderCard({ config, provider }: { config: Poll<LlmConfig>; provider: Provider }) {
  const [opened, setOpened] = useState<Opened>();
  const close = () => setOpened(undefined);
  const syncing = useChange(config, (baseVersion) =>
    models.syncProviderModels({ providerId: provider.id, baseVersion }),
  );
  const { id, kind, catalog } = provider;
  const isSubscription = kind === ProviderKind.CHATGPT_SUBSCRIPTION;
  const allowed = catalog.filter((model) => model.allowed).length;
  return (
    <Card
      title={id}
      actions={
        <>
          {isSubscription && (
            <Button onClick={() => setOpened("sign-in")}>Sign in with ChatGPT</Button>
          )}
          <Button disabled={syncing.isRunning} onClick={() => void syncing.run()}>
            {syncing.isRunning ? "Syncing…" : "Sync models"}
          </Button>
          <Button onClick={() => setOpened("form")}>Edit</Button>
          <Button look="danger" onClick={() => setOpened("removal")}>
            Remove
          </Button>
        </>
      }
    >
      <Facts
        of={[
          ["Kind", kindOf(kind).label],
          ...(provider.baseUrl ? [["Address", provider.baseUrl] as [string, string]] : []),
          ["Access", <Access provider={provider} />],
          [
            "Models",
            catalog.length === 0
              ? "none known: sync them"
              : `${allowed} allowed of ${catalog.length}, ${provider.catalogSyncedAtUs ? `synced ${ago(provider.catalogSyncedAtUs)}` : "never synced"}`,
          ],
        ]}
      />
      <Problem error={syncing.error} />
      {catalog.length > 0 && <Catalog config={config} provider={provider} />}
      {opened === "form" && <ProviderForm config={config} provider={provider} onClose={close} />}
      {opened === "removal" && <Removal config={config} provider={provider} onClose={close} />}
      {opened === "sign-in" && <ChatGptSignIn config={config} providerId={id} onClose={close} />}
    </Card>
  );
}

function Access({ provider }: { provider: Provider }) {
  const { kind, hasKey, apiKeyEnvRef, chatgptEmail, chatgptPlan } = provider;
  if (kind === ProviderKind.CHATGPT_SUBSCRIPTION) {
    if (!hasKey) return <Badge tone="warn">not signed in</Badge>;
    return `signed in${chatgptEmail && ` as ${chatgptEmail}`}${chatgptPlan && ` (${chatgptPlan})`}`;
  }
  if (apiKeyEnvRef) return `the key in ${apiKeyEnvRef}${hasKey ? ", or else the stored one" : ""}`;
  return hasKey ? "a stored key" : "no key";
}

function Catalog({ config, provider }: { config: Poll<LlmConfig>; provider: Provider }) {
  const [filter, setFilter] = useState("");
  const [detected, setDetected] = useState<string>();
  const allowing = useChange(config, (baseVersion, modelId: string, allowed: boolean) =>
    models.setModelAllowed({ providerId: provider.id, modelId, allowed, baseVersion }),
  );
  const detecting = useAction(async (modelId: string) => {
    setDetected(undefined);
    const { detail } = await models.detectStructuredMode({ providerId: provider.id, modelId });
    setDetected(`${modelId}: ${detail}`);
    config.refresh();
  });
  const wanted = filter.trim().toLowerCase();
  const rows = provider.catalog.filter(({ id, display }) =>
    `${id} ${display}`.toLowerCase().includes(wanted),
  );
  const speaksJson =
    provider.kind === ProviderKind.OPENAI_COMPAT || provider.kind === ProviderKind.OPENROUTER;
  return (
    <details
      open={provider.catalog.length <= 12 || provider.catalog.every(({ allowed }) => !allowed)}
    >
      <summary>{counted(provider.catalog.length, "model")}</summary>
      <div className="stack details-body">
        {provider.catalog.length > 12 && (
          <TextField label="Find a model" value={filter} onChange={setFilter} />
        )}
        <Problem error={allowing.error ?? detecting.error} />
        {detected && <Notice tone="good">{detected}</Notice>}
        <Table
          name="providers.models"
          label={`Models of ${provider.id}`}
          rows={rows}
          rowKey={(model) => model.id}
          empty={<Empty title="No model has that name" />}
          columns={[
            {
              label: "Model",
              value: (model) => model.id,
              show: (model) => (
                <Checkbox
                  label={
                    model.display && model.display !== model.id
                      ? `${model.id} (${model.display})`
                      : model.id
                  }
                  checked={model.allowed}
                  onChange={(allowed) => void allowing.run(model.id, allowed)}
                />
              ),
            },
            {
              label: "Makes",
              value: (model) => (model.embeddings ? "embeddings" : "text"),
            },
            {
              label: "Typed answers",
              value: (model) => provider.structuredModeOverrides[model.id] ?? 0,
              show: (model) => {
                if (model.embeddings || !speaksJson) return null;
                const mode = provider.structuredModeOverrides[model.id];
                return (
                  <span className="row">
                    {mode ? enumName(ModelStructuredMode, mode) : "as the setting says"}
                    <Button
                      look="plain"
                      disabled={detecting.isRunning}
                      aria-label={`Detect how ${model.id} gives typed answers`}
                      onClick={() => void detecting.run(model.id)}
                    >
                      Detect
                    </Button>
                  </span>
                );
              },
            },
          ]}
        />
      </div>
    </details>
  );
}

function Removal(props: { config: Poll<LlmConfig>; provider: Provider; onClose: () => void }) {
  const { id } = props.provider;
  const removing = useChange(props.config, (baseVersion) =>
    models.removeProvider({ providerId: id, baseVersion }),
  );
  return (
    <Dialog
      title={`Remove ${id}?`}
      onClose={props.onClose}
      onSubmit={async () => (await removing.run()) && props.onClose()}
      actions={
        <Button look="danger" type="submit" disabled={removing.isRunning}>
          Remove
        </Button>
      }
    >
      <p>Its key goes too, and so do the roles and the embedder that use it.</p>
      <Problem error={removing.error} />
    </Dialog>
  );
}
