// Routing: the open view and its parameters are kept in the address behind "#/", so that they
// survive a reload and can be sent to others: "#/usage?group=home".

import { useCallback, useEffect, useState } from "react";

export interface Route {
  view: string;
  parameters: URLSearchParams;
}

function readRoute(): Route {
  const [view = "", parameters] = location.hash.replace(/^#\/?/, "").split("?");
  return { view, parameters: new URLSearchParams(parameters) };
}

export function useRoute(): Route {
  const [route, setRoute] = useState(readRoute);
  useEffect(() => {
    const update = () => setRoute(readRoute());
    addEventListener("hashchange", update);
    return () => removeEventListener("hashchange", update);
  }, []);
  return route;
}

/** The address of a view. The chosen group goes along. */
export function linkTo(view: string, parameters: Record<string, string> = {}): string {
  const group = readRoute().parameters.get("group");
  const all = new URLSearchParams({ ...(group ? { group } : {}), ...parameters });
  return `#/${view}${all.size > 0 ? `?${all}` : ""}`;
}

/** A choice that is kept in the address, such as the group: `const [group, setGroup] = …`. */
export function useParameter(name: string, otherwise = ""): [string, (value: string) => void] {
  const { parameters } = useRoute();
  const set = useCallback(
    (value: string) => {
      const { view, parameters } = readRoute();
      if (value === "") parameters.delete(name);
      else parameters.set(name, value);
      // Replaces the history entry, so that "back" leads to the last view, not the last choice.
      history.replaceState(null, "", `#/${view}${parameters.size > 0 ? `?${parameters}` : ""}`);
      dispatchEvent(new HashChangeEvent("hashchange"));
    },
    [name],
  );
  return [parameters.get(name) ?? otherwise, set];
}
