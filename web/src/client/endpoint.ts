// Where the node's gRPC port is. The page comes from another address, so this is a guess, unless
// the page address says it: `?grpc=7000` or `?grpc=https://node:7000`. The choice is kept.

const KEY = "kelbrant.grpc";

export interface Choice {
  origin: string;
  /** Another host's origin, asked for by the page address or kept, which nobody has confirmed. */
  unconfirmed?: string;
  /** Why a value was ignored. */
  notice?: string;
}

/** `value` is a port number, or an origin with its protocol. */
function originOf(value: string, page: URL): string | undefined {
  if (!value.includes("://")) {
    const port = /^\d{1,5}$/.test(value) ? Number(value) : 0;
    return port > 0 && port < 65536 ? `${page.protocol}//${page.hostname}:${port}` : undefined;
  }
  try {
    const url = new URL(value);
    return url.protocol === "http:" || url.protocol === "https:" ? url.origin : undefined;
  } catch {
    return undefined;
  }
}

function defaultOrigin(page: URL): string {
  return page.port === "" ? page.origin : `${page.protocol}//${page.hostname}:50051`;
}

export function chooseEndpoint(page: URL, store: Storage): Choice {
  const asked = page.searchParams.get("grpc");
  if (asked === "") store.removeItem(KEY);
  const value = asked ?? store.getItem(KEY) ?? "";
  if (value === "") return { origin: defaultOrigin(page) };

  const origin = originOf(value, page);
  if (origin === undefined) {
    store.removeItem(KEY);
    const notice = `“${value}” is neither a port number nor an origin such as https://node:50051, so it was ignored.`;
    return { origin: defaultOrigin(page), notice };
  }
  // A link could send the operator's signed calls to a stranger. Only a stored origin was confirmed.
  const isStored = value === store.getItem(KEY);
  if (new URL(origin).hostname !== page.hostname && !isStored) {
    return { origin: defaultOrigin(page), unconfirmed: origin };
  }
  store.setItem(KEY, value);
  return { origin };
}

export function confirmEndpoint(origin: string, store: Storage): void {
  store.setItem(KEY, origin);
}
