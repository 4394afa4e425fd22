// What each kind of provider takes.

import { ProviderKind } from "@schema/llm_config_pb";

interface Kind {
  kind: ProviderKind;
  label: string;
  /** An example of its address; absent where it has none. */
  url?: string;
  /** The address can be left out. */
  hasDefaultUrl?: boolean;
  takesKey?: boolean;
  /** It can have an embedder. */
  embeds?: boolean;
  hint?: string;
}

export const KINDS: Kind[] = [
  {
    kind: ProviderKind.OPENAI_COMPAT,
    label: "OpenAI-compatible",
    url: "https://api.openai.com/v1",
    takesKey: true,
    embeds: true,
    hint: "Any server with this API, also one of your own such as http://127.0.0.1:11434/v1.",
  },
  {
    kind: ProviderKind.OPENROUTER,
    label: "OpenRouter",
    url: "https://openrouter.ai/api/v1",
    hasDefaultUrl: true,
    takesKey: true,
    embeds: true,
  },
  {
    kind: ProviderKind.ANTHROPIC,
    label: "Anthropic",
    url: "https://api.anthropic.com",
    hasDefaultUrl: true,
    takesKey: true,
    hint: "It has no embeddings.",
  },
  {
    kind: ProviderKind.WATSONX,
    label: "IBM watsonx.ai",
    url: "https://us-south.ml.cloud.ibm.com",
    hasDefaultUrl: true,
    takesKey: true,
  },
  {
    kind: ProviderKind.CHATGPT_SUBSCRIPTION,
    label: "ChatGPT subscription",
    hint: "Add it, then sign in. Check first that the provider's terms allow this use.",
  },
  {
    kind: ProviderKind.GRPC_INFERENCE,
    label: "Inference sidecar",
    url: "http://127.0.0.1:50055",
    embeds: true,
    hint: "For embeddings and reranking.",
  },
  {
    kind: ProviderKind.LOCAL_EMBEDDER,
    label: "Local embedder",
    embeds: true,
    hint: "A model that the nodes run on their own processors.",
  },
  {
    kind: ProviderKind.LOCAL_RERANKER,
    label: "Local reranker",
    hint: "A model that the nodes run on their own processors.",
  },
];

export function kindOf(kind: ProviderKind): Kind {
  return KINDS.find((one) => one.kind === kind) ?? { kind, label: `kind ${kind}` };
}
