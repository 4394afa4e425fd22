// Makes the picture of the README: a search, and why its results rank where they do.

import { address, given, inBrowser } from "./browser.mjs";

await inBrowser(
  async (page) => {
    await page.goto(address("search?group=ada"));
    await page.getByLabel("Question", { exact: true }).fill("Where does Ada live?");
    await page.getByRole("button", { name: "Words and meaning" }).click();
    await page.getByRole("button", { name: "Search", exact: true }).click();
    await page.getByText("Ada lives in Lisbon.").waitFor();
    await page.getByRole("heading", { name: "Search" }).click();
    await page.screenshot({ path: given.file });
  },
  { viewport: { width: 1120, height: 780 } },
);
