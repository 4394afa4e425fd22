// An operator finds out what a turn waits for, and what has happened to it.

import { address, ask, given, inBrowser, picture } from "./browser.mjs";

await inBrowser(async (page) => {
  await page.goto(address("health?group=ada"));
  await page.getByRole("cell", { name: /^the extractor model/ }).waitFor();
  await picture(page, "health-waiting");
  await page.getByRole("button", { name: `History of ${given.turn}` }).click();
  await page.getByRole("dialog").getByText("pending → context retrieved").waitFor();
  await picture(page, "health-history");

  // The nodes know from their own calls that a model does not answer, and no view says otherwise.
  await ask("kill models");
  for (const view of ["overview", "health", "providers"]) {
    await page.goto(address(view));
    const outages = page.getByText(/^The model default:stand-in-chat has not answered since /);
    await outages.first().waitFor(); // of each shard in Health
    await picture(page, `outage-${view}`);
  }

  await page.goto(address("health?group=adda"));
  await page.getByText("Nothing is known of a group “adda”").waitFor();
});
