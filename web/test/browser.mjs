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

/** In a window of each of these widths, nothing lies beside it or upon something else. */
export async function expectLaidOut(page, name, widths = [390, 800, 1440]) {
  const usual = page.viewportSize();
  for (const width of widths) {
    await page.setViewportSize({ width, height: 800 });
    equal([name, width, ...(await page.evaluate(findMisplaced))], [name, width]);
  }
  await page.setViewportSize(usual);
}

/** Runs in the page. What scrolls inside a part of it counts only where it shows, and beside an open
 * dialog nothing else does. */
function findMisplaced() {
  scrollTo(0, 0);
  const dialog = document.querySelector("dialog[open]");
  const top = dialog ?? document.getElementById("root");
  const faults = [document.documentElement, dialog]
    .filter((box) => box?.scrollWidth > box?.clientWidth)
    .map((box) => `the ${box === dialog ? "dialog" : "page"} is ${box.scrollWidth} wide`);

  const shownPart = (element, { left, top, right, bottom }) => {
    for (let box = element; box && box !== document.body; box = box.parentElement) {
      if (getComputedStyle(box).overflow === "visible") continue;
      const frame = box.getBoundingClientRect();
      left = Math.max(left, frame.left);
      top = Math.max(top, frame.top);
      right = Math.min(right, frame.right);
      bottom = Math.min(bottom, frame.bottom);
    }
    return { left, top, right, bottom };
  };

  // Fields, buttons, and lines of text.
  const things = [];
  const add = (element, name, rectangles) => {
    if (!element.checkVisibility({ visibilityProperty: true })) return;
    if (element.closest(".visually-hidden, option, textarea")) return;
    for (const rectangle of rectangles) {
      const place = shownPart(element, rectangle);
      // Letters may touch the line above.
      if (place.right - place.left > 4 && place.bottom - place.top > 4) {
        things.push({ element, name: name.trim().slice(0, 40), ...place });
      }
    }
  };
  for (const field of top.querySelectorAll("button, input, select, textarea")) {
    add(field, field.tagName, [field.getBoundingClientRect()]);
  }
  const texts = document.createTreeWalker(top, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const range = document.createRange();
    range.selectNodeContents(texts.currentNode);
    add(texts.currentNode.parentElement, texts.currentNode.data, range.getClientRects());
  }

  things.sort((a, b) => a.top - b.top);
  things.forEach((a, at) => {
    for (let next = at + 1; things[next]?.top < a.bottom - 4; ++next) {
      const b = things[next];
      const isWithin = a.element.contains(b.element) || b.element.contains(a.element);
      const overlap = Math.min(a.right, b.right) - Math.max(a.left, b.left);
      if (!isWithin && overlap > 4) faults.push(`"${a.name}" and "${b.name}" overlap`);
    }
  });
  return faults.slice(0, 5);
}

/**
 * Takes pictures of what the page shows, in light and dark, wide and narrow, if the check has named a
 * folder for `screenshots`. What it shows must be readable and have its place in any case.
 */
export async function picture(page, name) {
  await expectLaidOut(page, name);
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

/** The address of a view, of another node's if a port is given. */
export function address(view, grpc) {
  return `http://${given.console}/${grpc ? `?grpc=${grpc}` : ""}#/${view}`;
}

/**
 * Runs the body with a new browser window. Afterwards nothing may have gone wrong in the page, and
 * nothing may have been asked of another host, apart from those that are named.
 */
export async function inBrowser(body, { flags = [], otherHosts = [], ...options } = {}) {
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
    for (const host of [new URL(page.url()).hostname, ...otherHosts]) hosts.delete(host);
    equal({ faults, hosts: [...hosts] }, { faults: [], hosts: [] });
  } finally {
    await browser.close();
  }
}
