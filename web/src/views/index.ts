// The views, in the order of the navigation. Each is a folder beside this file whose view.tsx exports
// the component by default.

import type { ComponentType } from "react";

export const VIEWS = [
  { id: "overview", label: "Overview" },
  { id: "cluster", label: "Cluster Status" },
  { id: "routing", label: "Routing" },
  { id: "health", label: "Health" },
  { id: "usage", label: "Usage" },
  { id: "performance", label: "Performance" },
  { id: "cypher", label: "Cypher" },
  { id: "search", label: "Search" },
  { id: "data", label: "Data" },
  { id: "providers", label: "Providers" },
  { id: "prompts", label: "Prompts" },
  { id: "packs", label: "Packs" },
  { id: "logs", label: "Logs" },
  { id: "settings", label: "Settings" },
] as const;

// Not loaded on demand, so that every view also opens while the node is down.
const components = import.meta.glob<ComponentType>("./*/view.tsx", {
  eager: true,
  import: "default",
});

export function viewOf(id: string): ComponentType | undefined {
  return components[`./${id}/view.tsx`];
}
