import type { PromptInfo } from "@schema/prompts_pb";
import { useParameter } from "../../app/route";
import { models, prompts } from "../../client/clients";
import { usePoll } from "../../client/live";
import { Badge, Card, Empty, Loaded, ViewHead } from "../../ui/parts";
import { PromptEditor } from "./PromptEditor";
import "./prompts.css";

const INTERVAL = 5000;

const promptKey = (prompt: PromptInfo) => `${prompt.role}.${prompt.baseVersion}`;

export default function Prompts() {
  const list = usePoll(INTERVAL, (options) => prompts.listPrompts({}, options));
  const config = usePoll(INTERVAL, (options) => models.getLlmConfig({}, options));
  const [chosen, choose] = useParameter("prompt");
  return (
    <>
      <ViewHead title="Prompts" polls={[list]} />
      <Loaded poll={list} service="prompt">
        {({ prompts }) => {
          const opened = prompts.find((prompt) => promptKey(prompt) === chosen);
          return (
            <div className="prompts">
              <Card title="Templates">
                <ul className="prompt-list">
                  {prompts.map((prompt) => (
                    <li key={promptKey(prompt)}>
                      <button
                        type="button"
                        aria-current={prompt === opened}
                        onClick={() => choose(promptKey(prompt))}
                      >
                        <span>
                          {prompt.role.replaceAll("_", " ")}{" "}
                          <span className="weak">{prompt.baseVersion}</span>
                        </span>
                        {prompt.layer !== "default" && <Badge tone="accent">{prompt.layer}</Badge>}
                      </button>
                    </li>
                  ))}
                </ul>
              </Card>
              {opened ? (
                <PromptEditor
                  key={promptKey(opened)}
                  prompt={opened}
                  list={list}
                  providers={config.data?.providers ?? []}
                />
              ) : (
                <Card>
                  <Empty title="Choose a template">
                    They are what Kelbrant asks the language models. A change counts for the whole
                    cluster, at once.
                  </Empty>
                </Card>
              )}
            </div>
          );
        }}
      </Loaded>
    </>
  );
}
