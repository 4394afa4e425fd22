// Parts of the console, for a script that runs them without a browser.

import { build } from "esbuild";

/** What the given TypeScript module exports. Its imports start at the folder `web/`. */
export async function bundled(contents) {
  const { outputFiles } = await build({
    stdin: { resolveDir: new URL("..", import.meta.url).pathname, contents },
    bundle: true,
    format: "esm",
    write: false,
  });
  const source = Buffer.from(outputFiles[0].contents).toString("base64");
  return import(`data:text/javascript;base64,${source}`);
}
