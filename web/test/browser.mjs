// What the scripts of this folder share: Debian's Chromium, and a line to the check that runs them.

import { once } from "node:events";
import { createInterface } from "node:readline";
import { AxeBuilder } from "@axe-core/playwright";
import { chromium } from "playwright-core";

/** What the check knows: `console`, the address of the console, `grpc`, the port of the node, … */
export const given = JSON.parse(process.argv[2]);

/** Has the check do something outside the browser, and returns what came of it. */
export async function ask(deed, ...details) {
  console.log(JSON.stringify([deed, ...details]));
  // Closed again, or else the script would never end.
  const answers = createInterface({ input: process.stdin });
  const [answer] = await once(answers, "line");
  answers.close();
  return JSON.parse(answer);
}

export function equal(actual, expected) {
  const [is, should] = [actual, expected].map((value) => JSON.stringify(value));
  if (is !== should) throw new Error(`got ${is}, expected ${should}`);
}

/** By everybody, as far as a program can tell. */
export async function expectReadable(page, name) {
  const { violations } = await new AxeBuilder({ page }).analyze();
  const serious = violations
    .filter(({ impact }) => impact === "serious" || impact === "critical")
    .map(({ id, nodes }) => [id, ...nodes.map((node) => node.html)]);
  equal([name, ...serious], [name]);
}

/**
 * Takes pictures of what the page shows, in light and dark, wide and narrow, if the check has named a
 * folder for `screenshots`. What it shows must be readable in any case.
 */
export async function picture(page, name) {
  for (const colorScheme of ["light", "dark"]) {
    await page.emulateMedia({ colorScheme });
    await expectReadable(page, `${name}, ${colorScheme}`);
    for (const width of given.screenshots ? [800, 1200] : []) {
      await page.setViewportSize({ width, height: 800 });
      await page.screenshot({ path: `${given.screenshots}/${name}-${colorScheme}-${width}.png` });
    }
  }
}

/** Runs the command that the sign-in screen shows, imports what it writes, and returns it. */
export async function importGrant(page) {
  const command = await page.getByTestId("delegate").textContent();
  await page.getByLabel("Delegation").fill(await ask("run", command));
  await page.getByRole("button", { name: "Import", exact: true }).click();
  await page.getByTestId("delegate").waitFor({ state: "hidden" });
  return command;
}

/** The address of a view. */
export function address(view, grpc = given.grpc) {
  return `http://${given.console}/?grpc=${grpc}#/${view}`;
}

/**
 * Runs the body with a new browser window. Afterwards nothing may have gone wrong in the page, and
 * nothing may have been asked of another host.
 */
export async function inBrowser(body, { flags = [], ...options } = {}) {
  const browser = await chromium.launch({
    executablePath: "/usr/bin/chromium",
    args: ["--no-sandbox", ...flags],
  });
  try {
    const context = await browser.newContext({
      viewport: { width: 1200, height: 800 },
      ...options,
    });
    context.setDefaultTimeout(given.patience ?? 60_000);
    const page = await context.newPage();
    const faults = [];
    const hosts = new Set();
    page.on("pageerror", (error) => faults.push(error.stack));
    page.on("request", (request) => hosts.add(new URL(request.url()).hostname));
    await body(page, context);
    hosts.delete(new URL(page.url()).hostname);
    equal({ faults, hosts: [...hosts] }, { faults: [], hosts: [] });
  } finally {
    await browser.close();
  }
}
