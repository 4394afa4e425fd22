// The recipes to start from, and what the fields of one mean to people.

import type { MessageInitShape } from "@bufbuild/protobuf";
import {
  OrganizerKind,
  QueryIntent,
  RerankerKind,
  RetrieverKind,
  type RerankerSchema,
  type RetrieverSchema,
} from "@schema/search_pb";

export type Leg = MessageInitShape<typeof RetrieverSchema> & { kind: RetrieverKind };
export type Order = MessageInitShape<typeof RerankerSchema> & { kind: RerankerKind };

export const RETRIEVERS = [
  { kind: RetrieverKind.BM25, label: "Words" },
  { kind: RetrieverKind.COSINE, label: "Meaning" },
  { kind: RetrieverKind.BFS, label: "Neighbours of nodes" },
  { kind: RetrieverKind.PPR, label: "Well connected (PageRank)" },
  { kind: RetrieverKind.PAS, label: "What tends to follow" },
  { kind: RetrieverKind.SUBJECT, label: "Facts about the user" },
];

export const INDEXES = [
  { value: "node_name_and_summary", label: "Names and summaries" },
  { value: "edge_name_and_fact", label: "Facts" },
  { value: "episode_content", label: "What was said" },
  { value: "community_name", label: "Communities" },
];

export const VECTORS = [
  { value: "0", label: "Names" },
  { value: "1", label: "Facts" },
];

export const ORDERS = [
  { kind: RerankerKind.RRF, label: "What several retrievers rank high" },
  { kind: RerankerKind.MMR, label: "Unlike the ones before (MMR)" },
  { kind: RerankerKind.NODE_DISTANCE, label: "Near a node" },
  { kind: RerankerKind.EPISODE_MENTIONS, label: "Most mentioned" },
  { kind: RerankerKind.CROSS_ENCODER, label: "Judged by the reranking model" },
  { kind: RerankerKind.LEARNED, label: "Learned from ratings" },
  { kind: RerankerKind.TEMPORAL_PRIMARY, label: "Facts that hold" },
];

export const INTENTS = [
  { value: String(QueryIntent.QUERY_INTENT_UNSPECIFIED), label: "From the question" },
  { value: String(QueryIntent.FACT_LOOKUP), label: "One fact" },
  { value: String(QueryIntent.MULTI_HOP), label: "Several entities" },
  { value: String(QueryIntent.COMMUNITY), label: "Broad" },
  { value: String(QueryIntent.GENERATION), label: "Explanation" },
];

export const ORGANIZERS = [
  { value: "", label: "From the question" },
  { value: String(OrganizerKind.FLOW_PRUNE), label: "Keep the best paths" },
  { value: String(OrganizerKind.ORGANIZER_KIND_UNSPECIFIED), label: "None" },
];

export const PROFILES = ["default", "structural", "factual", "associative", "causal"];

const words = (index: string): Leg => ({ kind: RetrieverKind.BM25, index });
const meaning = (vkind: number): Leg => ({ kind: RetrieverKind.COSINE, vkind });
const fused: Order = { kind: RerankerKind.RRF };

/** The first two find most of what was said and learned, and the first needs no model. */
export const PRESETS: { label: string; legs: Leg[]; order: Order }[] = [
  { label: "Words", legs: [words("episode_content"), words("edge_name_and_fact")], order: fused },
  { label: "Words and meaning", legs: [words("episode_content"), meaning(1)], order: fused },
  { label: "Entities", legs: [words("node_name_and_summary")], order: fused },
  {
    label: "What holds now",
    legs: [words("edge_name_and_fact")],
    order: { kind: RerankerKind.TEMPORAL_PRIMARY },
  },
];

const ASKING = new Set("who whom whose what when where which do does did".split(" "));

/**
 * A question without words such as "who", which match irrelevant texts. "How" and "why" stay: they
 * say what kind of answer is wanted. A request, such as "Write him where to come", stays whole. A
 * cross-encoder reads the whole question.
 */
export function keywords(question: string, order: Order): string {
  if (order.kind === RerankerKind.CROSS_ENCODER) return question;
  const words = question.trim().split(/\s+/);
  const kept = words.filter((word) => !ASKING.has(word.toLowerCase().replace(/[?!.,]/g, "")));
  const isQuestion = question.trimEnd().endsWith("?") || words[0] !== kept[0];
  return isQuestion && kept.length > 0 ? kept.join(" ") : question;
}
