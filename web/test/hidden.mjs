// An operator without the right to a group's memory is told what that hides, and gets it by the right to
// search.

import { address, equal, importGrant, inBrowser } from "./browser.mjs";

await inBrowser(async (page) => {
  const search = async () => {
    await page.getByLabel("Question", { exact: true }).fill("London");
    await page.keyboard.press("Enter");
  };
  await page.goto(address("data?group=home"));
  await importGrant(page);
  await page.getByText("What was said cannot be shown: no imported").waitFor();

  await page.goto(address("search?group=home"));
  await search();
  await page.getByRole("button", { name: "Import a grant" }).click();
  const command = await importGrant(page);
  equal(/ --command (\S+)/.exec(command)[1], "/memory/search");
  await search();
  await page.getByRole("listitem").filter({ hasText: "Ada lives in London" }).waitFor();
});
