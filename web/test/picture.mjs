// Makes the pictures of the console: what the node remembers, and a search with the reasons why its
// results rank where they do.

import { address, given, inBrowser } from "./browser.mjs";

await inBrowser(
  async (page) => {
    const take = (name) => page.screenshot({ path: `${given.folder}/${name}.png` });
    await page.goto(address("overview"));
    await page.getByText("All is well").waitFor();
    await take("console-overview");

    await page.goto(address("search?group=ada"));
    await page.getByLabel("Question", { exact: true }).fill("Where does Ada live?");
    await page.getByRole("button", { name: "Search", exact: true }).click();
    await page.getByText("Ada lives in Lisbon.").waitFor();
    await page.getByRole("heading", { name: "Search" }).click();
    await take("console");
  },
  { viewport: { width: 1120, height: 780 } },
);
