// Visits every view, in light and dark. Each must come to rest without an error, be readable by
// everybody, and fit into a window of 800 pixels. `screenshots` names a folder for pictures.

import { address, equal, expectReadable, given, inBrowser } from "./browser.mjs";

for (const colorScheme of ["light", "dark"]) {
  await inBrowser(
    async (page) => {
      await page.goto(address("overview"));
      const navigation = page.getByRole("navigation").getByRole("link");
      await navigation.first().waitFor();
      const names = await navigation.allTextContents();
      equal(names.length, 14);
      for (const name of names) {
        await page.getByRole("link", { name, exact: true }).click();
        const missing = page.getByText("is not part of this build");
        await page.getByRole("heading", { name, level: 1, exact: true }).or(missing).waitFor();
        if ((await missing.count()) > 0) continue;
        await page.getByText("Loading").first().waitFor({ state: "hidden" });
        const alerts = await page.getByRole("alert").allTextContents();
        equal([name, ...alerts], [name]);
        await expectReadable(page, name);
        await page.setViewportSize({ width: 800, height: 800 });
        const width = await page.evaluate(() => document.documentElement.scrollWidth);
        equal([name, width <= 800], [name, true]);
        await page.setViewportSize({ width: 1200, height: 800 });
        if (given.screenshots) {
          const file = `${given.screenshots}/${name.toLowerCase().replace(" ", "-")}-${colorScheme}.png`;
          await page.screenshot({ path: file, fullPage: true });
        }
      }
    },
    { colorScheme },
  );
}
