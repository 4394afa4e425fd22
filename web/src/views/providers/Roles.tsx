import { ProviderKind, type LlmConfig, type RoleAssignment } from "@schema/llm_config_pb";
import { useState } from "react";
import { models } from "../../client/clients";
import type { Poll } from "../../client/live";
import { Button, Checkbox, Select, TextField } from "../../ui/form";
import { Badge, Card, Empty, Problem } from "../../ui/parts";
import { Table } from "../../ui/table";
import { useChange } from "./change";

const ROLES = [
  {
    role: "extractor",
    task: "finds the people, places and things in a turn, and facts about them",
  },
  { role: "reflexion", task: "finds what the extractor has missed" },
  { role: "resolver", task: "tells whether two names mean the same" },
  { role: "summarizer", task: "sums up what is known, and writes further questions" },
  { role: "temporal", task: "tells since when and until when a fact is true" },
  { role: "invalidator", task: "tells which facts a new one repeats, ends or corrects" },
  { role: "dreamer", task: "tidies up the memory in the background" },
  { role: "reranker", task: "judges what answers a question" },
];

/** Without any one of these, turns wait. */
const LEARNING = ["extractor", "reflexion", "resolver", "temporal", "invalidator"];

// The reranker needs a model of another kind than the other roles.
const RERANKER = "reranker";

const label = ({ providerId, modelId }: Pick<RoleAssignment, "providerId" | "modelId">) =>
  `${modelId} at ${providerId}`;

export function Roles({ config, data }: { config: Poll<LlmConfig>; data: LlmConfig }) {
  const clearing = useChange(config, (baseVersion, role: string, providerId: string) =>
    models.clearRole({ role, providerId, baseVersion }),
  );
  const known = new Set(ROLES.map(({ role }) => role));
  const others = [...new Set(data.assignments.map(({ role }) => role))]
    .filter((role) => !known.has(role) && role !== "embedder")
    .map((role) => ({ role, task: "reviews what was learned" }));
  return (
    <Card title="Roles">
      <p className="weak">
        Each kind of work has a model of its own. Several models of one role share the work.
      </p>
      {data.providers.length === 0 ? (
        <Empty title="Nothing to assign yet">Add a provider first.</Empty>
      ) : (
        <Assign config={config} data={data} />
      )}
      <Problem error={clearing.error} />
      <Table
        name="providers.roles"
        label="Roles"
        rows={[...ROLES, ...others]}
        rowKey={({ role }) => role}
        columns={[
          { label: "Role", show: ({ role }) => role },
          { label: "Does", show: ({ task }) => <span className="weak">{task}</span> },
          {
            label: "Model",
            show: ({ role }) => {
              const targets = data.assignments.filter((assignment) => assignment.role === role);
              if (targets.length === 0) {
                const lost = LEARNING.includes(role) ? "nothing is learned" : "this is off";
                return <Badge tone="warn">none: {lost}</Badge>;
              }
              return targets.map((target) => (
                <div key={target.providerId} className="row">
                  {label(target)}
                  {targets.length > 1 && <span className="weak">weight {target.weight || 1}</span>}
                  <Button
                    look="plain"
                    aria-label={`Clear ${label(target)} from ${role}`}
                    disabled={clearing.isRunning}
                    onClick={() => void clearing.run(role, target.providerId)}
                  >
                    Clear
                  </Button>
                </div>
              ));
            },
          },
        ]}
      />
    </Card>
  );
}

/** Gives one model to several roles at once; most clusters use the same for all. */
function Assign({ config, data }: { config: Poll<LlmConfig>; data: LlmConfig }) {
  const targets = data.providers.flatMap((provider) => {
    // The models of this provider cannot be listed.
    if (provider.kind === ProviderKind.WATSONX) return [];
    return provider.catalog
      .filter((model) => model.allowed && !model.embeddings)
      .map((model) => ({ providerId: provider.id, modelId: model.id }));
  });
  const free = data.providers.filter(({ kind }) =>
    [ProviderKind.WATSONX, ProviderKind.LOCAL_RERANKER, ProviderKind.GRPC_INFERENCE].includes(kind),
  );
  const options = [
    ...targets.map((target) => ({ value: JSON.stringify(target), label: label(target) })),
    ...free.map(({ id }) => ({
      value: JSON.stringify({ providerId: id }),
      label: `another model at ${id}`,
    })),
  ];
  const unassigned = ROLES.map(({ role }) => role).filter(
    (role) => role !== RERANKER && !data.assignments.some((assignment) => assignment.role === role),
  );

  const [chosen, setChosen] = useState("");
  const [typed, setTyped] = useState("");
  const [changedRoles, setRoles] = useState<string[]>();
  const [reviewer, setReviewer] = useState("");
  const [weight, setWeight] = useState("");
  const [isAdded, setAdded] = useState(false);
  const value = options.some((option) => option.value === chosen)
    ? chosen
    : (options[0]?.value ?? "");
  const target = JSON.parse(value || "{}") as { providerId?: string; modelId?: string };
  const roles = changedRoles ?? unassigned;
  const wanted = [...roles, ...(reviewer.trim() ? [`reviewer:${reviewer.trim()}`] : [])];

  const assigning = useChange(config, async (baseVersion) => {
    let version = baseVersion;
    for (const role of wanted) {
      ({ version } = await models.assignRole({
        role,
        providerId: target.providerId ?? "",
        modelId: target.modelId ?? typed.trim(),
        weight: Number(weight) || 0,
        additive: isAdded,
        baseVersion: version,
      }));
    }
    return { version };
  });

  if (options.length === 0) {
    return (
      <Empty title="No model is allowed yet">
        Sync the models of a provider above, and tick those that may be used.
      </Empty>
    );
  }
  const toggle = (role: string, isChosen: boolean) =>
    setRoles(isChosen ? [...roles, role] : roles.filter((other) => other !== role));
  return (
    <form
      className="stack"
      onSubmit={async (event) => {
        event.preventDefault();
        if (await assigning.run()) setRoles(undefined);
      }}
    >
      <div className="columns">
        <Select label="Give this model" options={options} value={value} onChange={setChosen} />
        {target.modelId === undefined && (
          <TextField label="Model" value={typed} required onChange={setTyped} />
        )}
      </div>
      <fieldset className="row">
        <legend>to these roles</legend>
        {ROLES.map(({ role }) => (
          <Checkbox
            key={role}
            label={role}
            checked={roles.includes(role)}
            onChange={(isChosen) => toggle(role, isChosen)}
          />
        ))}
      </fieldset>
      <details>
        <summary>Reviewers and pools</summary>
        <div className="columns details-body">
          <TextField
            label="A reviewer"
            value={reviewer}
            hint="By its id. It gets the role reviewer:ID."
            onChange={setReviewer}
          />
          <TextField
            label="Weight"
            type="number"
            min={1}
            value={weight}
            placeholder="1"
            hint="Its share of the work beside other models."
            onChange={setWeight}
          />
          <Checkbox
            label="Add it to the models that a role has"
            checked={isAdded}
            onChange={setAdded}
          />
        </div>
      </details>
      <div className="row">
        <Button look="primary" type="submit" disabled={assigning.isRunning || wanted.length === 0}>
          Assign
        </Button>
      </div>
      <Problem error={assigning.error} />
    </form>
  );
}
