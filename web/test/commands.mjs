// The gate of a real node accepts what the console signs for each method that it may call.

import { ask, equal, given } from "./browser.mjs";
import { bundled } from "./bundled.mjs";

const SERVICES = {
  admin: "AdminService",
  admin_inspect: "AdminInspectService",
  debug_log: "LogService",
  llm_config: "LlmConfigService",
  pack: "PackService",
  prompts: "PromptService",
  query: "QueryService",
  settings: "SettingsService",
};

const client = await bundled(
  [
    'export * from "./src/client/commands.ts";',
    'export * from "./src/client/grants.ts";',
    'export * from "./src/client/invocation.ts";',
    ...Object.entries(SERVICES).map(
      ([file, service]) => `export { ${service} } from "./generated/kelbrant/v1/${file}_pb.ts";`,
    ),
  ].join("\n"),
);

const GROUP = "home";
const identity = client.generateKeypair();
const grants = [];
for (const command of ["/admin", "/memory", "/inference"]) {
  grants.push(client.readGrant(await ask("grant", identity.did, command, GROUP), identity.did));
}

// The narrowest one is taken, and passed over once it has expired.
const brief = await ask("grant", identity.did, "/admin/llm", GROUP, "--expires", "1h");
const all = [...grants, client.readGrant(brief, identity.did)];
const chosen = () => client.chooseGrant(all, client.needOf("/admin/llm", { packs: {} })).command;
const now = Date.now;
equal(chosen(), "/admin/llm");
Date.now = () => now() + 2 * 3600_000;
equal(chosen(), "/admin");
Date.now = now;

/** The status and the text with which the node answers an empty request. */
async function call(method, invocation) {
  const response = await fetch(
    `http://127.0.0.1:${given.grpc}/${method.parent.typeName}/${method.name}`,
    {
      method: "POST",
      headers: {
        "content-type": "application/grpc-web+proto",
        "ucan-invocation-bin": Buffer.from(invocation).toString("base64"),
      },
      body: new Uint8Array(5),
      signal: AbortSignal.timeout(5000),
    },
  );
  const trailers = Buffer.from(await response.arrayBuffer()).toString("latin1");
  return [
    Number(/grpc-status: ?(\d+)/.exec(trailers)?.[1] ?? 0),
    decodeURIComponent(/grpc-message: ?(.*)\r/.exec(trailers)?.[1] ?? ""),
  ];
}

const refused = [];
let accepted = 0;
for (const service of Object.values(SERVICES)) {
  for (const method of client[service].methods) {
    if (method.name === "StreamLogs") continue; // which only ends when it is refused
    const command = client.requiredCommand(method);
    const isForGroup = client.isForGroup(method);
    const need = client.needOf(command, { packs: {}, ...(isForGroup ? { group: GROUP } : {}) });
    const grant = client.chooseGrant(grants, need);
    const proofs = grant.proofCids.map((cid) => new Uint8Array(Buffer.from(cid, "base64")));
    const asked = {
      subject: grant.subject,
      command,
      arguments: isForGroup ? { group_id: GROUP } : {},
      proofs,
    };
    const expires = Math.floor(Date.now() / 1000) + 60;
    const [status, text] = await call(
      method,
      client.signInvocationWithBytes(identity, asked, expires),
    );
    const isOfGate = /\b(command|invocation|envelope|proof|delegation)/i.test(text);
    if (status === 16 || (status === 7 && isOfGate)) refused.push([method.name, status, text]);
    else ++accepted;
  }
}
equal(refused, []);
equal(accepted > 60, true);
