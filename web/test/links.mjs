// A signed-in operator follows a link that somebody else has made.

import { address, equal, given, importGrant, inBrowser } from "./browser.mjs";

await inBrowser(async (page) => {
  await page.goto(address("overview"));
  await importGrant(page);
  await page.getByText("Up to date").waitFor();

  // To another port of the host, where calls could be collected and repeated.
  const called = new Set();
  page.on("request", (request) => called.add(new URL(request.url()).port));
  await page.goto(address("overview", given.trap));
  await page.getByRole("dialog").getByText(`:${given.trap}`).waitFor();
  await page.waitForRequest((request) => request.method() === "POST");
  equal(called.has(String(given.trap)), false);
  await page.keyboard.press("Escape");

  // With a group that would be a command of its own in the custodian's shell.
  await page.goto(address(`cypher?group=${encodeURIComponent("x; touch y")}`));
  await page.getByRole("button", { name: "Run", exact: true }).click();
  await page.getByText("--group 'x; touch y' --custodian-key").first().waitFor();
});
