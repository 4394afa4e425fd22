// A node with a certificate that no browser knows: the console says what to do, and then works.

import { address, given, inBrowser } from "./browser.mjs";

await inBrowser(async (page) => {
  await page.goto(address("overview"));
  const [host] = given.console.split(":");
  await page.getByRole("link", { name: `https://${host}:${given.grpc}`, exact: true }).waitFor();
});

await inBrowser(
  async (page) => {
    await page.goto(address("overview"));
    await page.getByText("Up to date").waitFor();
  },
  { ignoreHTTPSErrors: true }, // as after a click on that link
);
