import { Code, ConnectError } from "@connectrpc/connect";
import type { Provider } from "@schema/llm_config_pb";
import type { ListPromptsResponse, PromptInfo, RunPromptResponse } from "@schema/prompts_pb";
import { useEffect, useState } from "react";
import { prompts } from "../../client/clients";
import { useAction, type Poll } from "../../client/live";
import { useKept } from "../../client/store";
import { count, milliseconds } from "../../ui/format";
import { Button, Select, TextArea } from "../../ui/form";
import { Badge, Card, Notice, Problem } from "../../ui/parts";

const LAYERS: Record<string, string> = {
  default: "as built in",
  folder: "from a file on this node",
  override: "changed for the cluster",
};

// The version counts the changes of all templates. These were made on this page, each to the template
// `of`, and replaced the version that is their key.
const ownChanges = new Map<bigint, { version: bigint; of: string }>();

export function PromptEditor(props: {
  prompt: PromptInfo;
  list: Poll<ListPromptsResponse>;
  providers: Provider[];
}) {
  const { prompt, list } = props;
  const { role, baseVersion, source } = prompt;
  // Undefined until the operator edits the text, so that it follows changes by others.
  const kept = `prompt.${role}.${baseVersion}`;
  const [draft, setDraft] = useKept<string | undefined>(kept, undefined);
  // The version at which editing began, to notice changes by others instead of overwriting them.
  const [seenVersion, setSeenVersion] = useKept<bigint | undefined>(`${kept}.seen`, undefined);
  const text = draft ?? source;
  const isChanged = draft !== undefined && draft !== source;

  const edit = (changed: string) => {
    if (draft === undefined) setSeenVersion(list.data?.version);
    setDraft(changed);
  };
  const discard = () => {
    setDraft(undefined);
    setSeenVersion(undefined);
  };

  const change = async (make: (baseConfigVersion: bigint) => Promise<{ version: bigint }>) => {
    try {
      const latest = list.data?.version ?? 0n;
      let seen = seenVersion ?? latest;
      // A text may have been begun before an own change to the same template, and would undo it.
      for (let next; (next = ownChanges.get(seen)) && (!isChanged || next.of !== kept);) {
        seen = next.version;
      }
      // The node takes 0 for any version.
      if (seen === 0n && latest > 0n) throw new ConnectError("not the first change", Code.Aborted);
      const { version } = await make(seen);
      if (version === seen + 1n) ownChanges.set(seen, { version, of: kept });
      discard();
    } catch (error) {
      if (ConnectError.from(error).code !== Code.Aborted) throw error;
      setSeenVersion((await prompts.listPrompts({})).version);
      throw new ConnectError(
        `${ConnectError.from(error).rawMessage}. Somebody else has changed a template. All have been loaded again; your text is still here. Save once more to replace theirs.`,
        Code.Aborted,
      );
    } finally {
      list.refresh();
    }
  };
  const saving = useAction(() =>
    change((baseConfigVersion) =>
      prompts.updatePrompt({ role, baseVersion, source: text, baseConfigVersion }),
    ),
  );
  const resetting = useAction(() =>
    change((baseConfigVersion) => prompts.resetPrompt({ role, baseVersion, baseConfigVersion })),
  );
  const isBusy = saving.isRunning || resetting.isRunning;

  return (
    <div className="stack">
      <Card
        title={`${role.replaceAll("_", " ")} ${baseVersion}`}
        actions={
          <>
            <Badge tone={prompt.layer === "default" ? "neutral" : "accent"}>
              {LAYERS[prompt.layer] ?? prompt.layer}
            </Badge>
            <span className="weak small">answers are marked {prompt.effectiveVersion}</span>
          </>
        }
      >
        <TextArea label="Template" rows={18} value={text} onChange={edit} />
        <div className="row">
          <Button look="primary" disabled={isBusy || !isChanged} onClick={() => void saving.run()}>
            Save for the cluster
          </Button>
          {isChanged && <Button onClick={discard}>Discard changes</Button>}
          {prompt.layer === "override" && (
            <Button disabled={isBusy} onClick={() => void resetting.run()}>
              Reset
            </Button>
          )}
        </div>
        <Problem error={saving.error ?? resetting.error} />
        {prompt.layer !== "default" && (
          <details>
            <summary>The built-in text</summary>
            <pre className="code">{prompt.defaultSource}</pre>
          </details>
        )}
        <Sample prompt={prompt} />
      </Card>
      <Trial prompt={prompt} text={text} providers={props.providers} />
    </div>
  );
}

/** What the stored template gives with an example, loaded when it is opened. */
function Sample({ prompt }: { prompt: PromptInfo }) {
  const [isOpen, setOpen] = useState(false);
  const [sample, setSample] = useState<{ render: string; context: string }>();
  const { role, baseVersion, effectiveVersion } = prompt;
  const loading = useAction(async () => {
    const answer = await prompts.getPrompt({ role, baseVersion });
    setSample({ render: answer.sampleRender, context: answer.sampleContextJson });
  });
  useEffect(() => {
    if (isOpen) void loading.run();
    // A new text gives another sample.
  }, [isOpen, effectiveVersion]);
  return (
    <details onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>An example: what it knows, and what it asks</summary>
      <Problem error={loading.error} />
      {sample && (
        <div className="stack details-body">
          <pre className="code">{sample.context}</pre>
          <pre className="code">{sample.render}</pre>
        </div>
      )}
    </details>
  );
}

function Trial(props: { prompt: PromptInfo; text: string; providers: Provider[] }) {
  const { role, baseVersion } = props.prompt;
  const [target, setTarget] = useState("");
  const [answer, setAnswer] = useState<RunPromptResponse>();
  const trying = useAction(async () => {
    const chosen = JSON.parse(target || "{}") as { providerId?: string; modelId?: string };
    setAnswer(await prompts.runPrompt({ role, baseVersion, source: props.text, ...chosen }));
  });
  const options = props.providers.flatMap((provider) =>
    provider.catalog
      .filter((model) => model.allowed && !model.embeddings)
      .map((model) => ({
        value: JSON.stringify({ providerId: provider.id, modelId: model.id }),
        label: `${model.id} at ${provider.id}`,
      })),
  );
  return (
    <Card title="Try it">
      <p className="weak">Asks a model with the example and the text above. Nothing is stored.</p>
      <div className="row end">
        <Select
          label="Model"
          options={[{ value: "", label: "the one of its role" }, ...options]}
          value={target}
          onChange={setTarget}
        />
        <Button disabled={trying.isRunning} onClick={() => void trying.run()}>
          {trying.isRunning ? "Asking…" : "Try"}
        </Button>
      </div>
      <Problem error={trying.error} />
      {answer?.error && <Notice tone="bad">{answer.error}</Notice>}
      {answer && !answer.error && (
        <>
          <p>
            {answer.model} answered in {milliseconds(answer.elapsedMs)}
            {answer.inputTokens > 0 &&
              `, with ${count(answer.inputTokens)} tokens sent and ${count(answer.outputTokens)} received`}
            :
          </p>
          <pre className="code">{answer.output}</pre>
        </>
      )}
      {answer?.renderedPrompt && (
        <details>
          <summary>What was sent</summary>
          <pre className="code">{answer.renderedPrompt}</pre>
        </details>
      )}
    </Card>
  );
}
