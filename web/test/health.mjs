// An operator finds out what a turn waits for, and what has happened to it.

import { address, given, inBrowser, picture } from "./browser.mjs";

await inBrowser(async (page) => {
  await page.goto(address("health?group=ada"));
  await page.getByRole("cell", { name: /^the extractor model/ }).waitFor();
  await picture(page, "health-waiting");
  await page.getByRole("button", { name: `History of ${given.turn}` }).click();
  await page.getByRole("dialog").getByText("pending → context retrieved").waitFor();
  await picture(page, "health-history");
});
