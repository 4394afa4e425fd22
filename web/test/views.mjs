// Visits every view, in light and dark. Each must come to rest without an error, be readable by
// everybody, and fit into narrow and wide windows. `screenshots` names a folder for pictures.

import { address, equal, expectLaidOut, expectReadable, given, inBrowser } from "./browser.mjs";

/** Where a view shows more once something is asked. */
const QUESTIONS = {
  async Cypher(page) {
    await page.getByRole("button", { name: "Run", exact: true }).click();
    await page.getByRole("heading", { name: / rows?$/ }).waitFor();
  },
  async Search(page) {
    await page.getByLabel("Question", { exact: true }).fill("Where does Ada live?");
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: / results?$/ }).waitFor();
  },
};

for (const colorScheme of ["light", "dark"]) {
  await inBrowser(
    async (page) => {
      await page.goto(address("overview"));
      const navigation = page.getByRole("navigation").getByRole("link");
      await navigation.first().waitFor();
      const names = await navigation.allTextContents();
      equal(names.length, 14);
      for (const name of names) {
        await navigation.filter({ hasText: name }).click();
        const missing = page.getByText("is not part of this build");
        await page.getByRole("heading", { name, level: 1, exact: true }).or(missing).waitFor();
        if ((await missing.count()) > 0) continue;
        await page.getByText("Loading").first().waitFor({ state: "hidden" });
        await QUESTIONS[name]?.(page);
        const alerts = await page.getByRole("alert").allTextContents();
        equal([name, ...alerts], [name]);
        await expectReadable(page, name);
        await expectLaidOut(page, name);
        if (given.screenshots) {
          const file = `${given.screenshots}/${name.toLowerCase().replace(" ", "-")}-${colorScheme}.png`;
          await page.screenshot({ path: file, fullPage: true });
        }
      }
    },
    { colorScheme },
  );
}
