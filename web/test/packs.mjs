// The road of a pack in the browser: exported, installed, mounted, updated, compared and forked. Each
// step asks the custodian for the grant that it lacks, and goes on with what was typed.

import { address, ask, equal, given, importGrant, inBrowser, picture } from "./browser.mjs";

await inBrowser(async (page) => {
  const button = (name) => page.getByRole("button", { name, exact: true });
  const dialog = page.getByRole("dialog");
  const closed = () => dialog.waitFor({ state: "hidden" });

  const lacks = async (command) => {
    await button("Import a grant").click();
    const asked = await importGrant(page);
    equal(/ --command (\S+)/.exec(asked)[1], command);
  };

  await page.goto(address("packs?group=home"));
  await importGrant(page);
  await page
    .getByText('no imported delegation grants /memory/pack/read for group "home"')
    .waitFor();
  await picture(page, "packs-refused");
  await lacks("/memory/pack/read");
  await page.getByText("No pack is mounted").waitFor();
  await picture(page, "packs-empty");

  const exportVersion = async (version) => {
    await page.getByLabel("Version").fill(version);
    const download = page.waitForEvent("download");
    await dialog.getByRole("button", { name: "Export" }).click();
    const cid = await ask("publish", await (await download).path());
    await dialog.getByText(`Ada-${version}.radizezur`).first().waitFor();
    equal(await dialog.getByRole("button", { name: `Copy ${cid}` }).count(), 1);
    return cid;
  };
  await button("Export").click();
  await page.getByLabel("Title").fill("Ada");
  await page.getByLabel("Licence").fill("CC0-1.0");
  await page.getByLabel("Authors").fill(given.author);
  await picture(page, "packs-export");
  await dialog.getByRole("button", { name: "Export" }).click();
  await lacks("/memory/pack/export");
  const first = await exportVersion("1.0.0");
  await picture(page, "packs-exported");
  await button("Close").click();
  await ask("learn");
  await button("Export").click();
  const second = await exportVersion("2.0.0");
  await button("Close").click();

  await button("Install").click();
  await page.getByLabel("URL").fill("https://127.0.0.1/home.radizezur");
  await page.getByLabel("CID, if you know it").fill("c1");
  await page.getByText('start with "b" (got c1').waitFor();
  await page.getByLabel("CID, if you know it").fill(first);
  await dialog.getByRole("button", { name: "Install" }).click();
  await lacks("/memory/pack/install");
  await dialog.getByRole("button", { name: "Install" }).click();
  await page.getByText("pack fetch denied").waitFor();
  await picture(page, "packs-install");
  await button("Cancel").click();

  await button("Mount").click();
  await page.getByLabel("CID").fill(first);
  await page.getByLabel("Weight").fill("0.5");
  await page.keyboard.press("Enter");
  await lacks("/memory/pack/mount");
  await picture(page, "packs-mount");
  await dialog.getByRole("button", { name: "Mount" }).click();
  await closed();
  await page.getByRole("cell", { name: /^Ada 1.0.0/ }).waitFor();
  await picture(page, "packs-mounted");

  await button("Update Ada 1.0.0").click();
  await page.getByLabel("CID of the new version").fill(second);
  await button("Show what changes").click();
  await page.getByText("3 records added, 1 changed").waitFor();
  await picture(page, "packs-update");
  await button("Move to Ada 2.0.0").click();
  await closed();
  await page.getByRole("cell", { name: /^Ada 2.0.0/ }).waitFor();

  await button("Compare").click();
  await page.getByLabel("From").fill(second);
  await page.getByLabel("To", { exact: true }).fill(first);
  await dialog.getByRole("button", { name: "Compare" }).click();
  // After a grant that does not help, the same one is still asked for.
  await button("Import a grant").click();
  const needed = await page.getByTestId("delegate").textContent();
  const other = needed.replace("pack/read", "goal").replaceAll(/ --diff-cid \S+/g, "");
  await page.getByLabel("Delegation").fill(await ask("run", other));
  await button("Import").click();
  await page.getByText("Imported: it grants /memory/goal for home. This view").waitFor();
  equal(await importGrant(page), needed);
  equal(/ --command (\S+)/.exec(needed)[1], "/memory/pack/read");
  await dialog.getByRole("button", { name: "Compare" }).click();
  await page.getByText("3 removed").waitFor();
  await picture(page, "packs-compare");
  await button("Cancel").click();

  await button("Fork Ada 2.0.0").click();
  await button("Fork").click();
  await lacks("/memory/pack/fork");
  await button("Fork").click();
  await page.getByText("6 records copied").waitFor();
  await picture(page, "packs-fork");
  await button("Close").click();

  await button("Unmount Ada 2.0.0").click();
  await picture(page, "packs-unmount");
  await button("Unmount").click();
  await page.getByText("No pack is mounted").waitFor();
});
