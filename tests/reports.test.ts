/** Reporting a problem on the built page. */
import { expect, test } from "vitest";
import { waitForToast, useChromium } from "./chromium";
import { newAccount, readSettings, signIn } from "./people";

useChromium();

test("a report is sent as previewed, without the user's address, and can be closed, even after a new sign-in", async () => {
  const nell = await newAccount("Nell");
  const page = await signIn(nell);
  const dialog = page.getByRole("dialog");
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  await button(/^Settings/).click();
  await button("Report a Bug").click();
  await dialog.getByRole("textbox").fill("The photo never appears");
  await page.keyboard.press("Escape"); // by mistake
  await page.getByRole("dialog", { name: "Discard this?" }).getByRole("button", { name: "Cancel" }).click();

  const chooser = dialog.locator("input[type=file]");
  await chooser.setInputFiles({ name: "a.png", mimeType: "image/png", buffer: Buffer.from("no picture") });
  await dialog.getByText("can't be read as an image").waitFor();
  const picture = { name: "b.png", mimeType: "image/png", buffer: await page.screenshot() };
  for (const n of [1, 2]) {
    await chooser.setInputFiles(picture);
    await button(`Remove image ${n}`).waitFor();
  }
  const shown = (await dialog.locator("pre").textContent())!;

  let uploads = 0;
  await page.route("**/contents/**", (route) => (++uploads === 2 ? route.abort() : route.continue()));
  await page.route("**/issues", (route) => route.abort(), { times: 1 });
  await button("Send").click();
  await dialog.getByText("Failed to send report").waitFor();
  await page.route("**/contents/**", (route) => route.abort());
  await Promise.all([
    waitForToast(page, "Screenshots saved as text in the report (Failed to fetch)"),
    button("Send").click(),
  ]);

  const settings = await readSettings();
  const readIssue = async () => (await fetch(`${settings.issueRepositoryPage}/issues/1`)).json();
  const { title, body } = await readIssue();
  const [address] = /http\S+\.jpg/.exec(body)!;
  const [asText] = /\n\n## Screenshots \(upload failed: Failed to fetch\)[^]+?<\/details>/.exec(body)!;
  expect(asText).toContain("\n/9j/");
  expect(`${title}\n\n${body.replace(asText, "")}`).toBe(
    shown.replace("bug-screenshots/1.jpg", address).replace("![screenshot](bug-screenshots/2.jpg)\n", ""),
  );
  expect(body).not.toContain(nell.address);
  expect((await (await fetch(address)).text()).slice(6, 10)).toBe("JFIF");

  await dialog.waitFor({ state: "detached" });
  await button("My reports").click();
  await button("It works now").click();
  const note = dialog.getByRole("textbox");
  await note.fill("Gone since today");
  await page.route("**/issues/1", (route) => route.fulfill({ status: 403 }), { times: 1 });
  await button("Close report").click();
  await dialog.getByText("Couldn't update the report").waitFor();
  expect(await note.inputValue()).toBe("Gone since today");
  await button("Close report").click();
  await button("Still broken").click();
  await note.fill("Only at night");
  await button("Reopen").click();
  await button("It works now").waitFor();
  expect(await readIssue()).toMatchObject({
    state: "open",
    comments: expect.arrayContaining([
      expect.stringContaining("> Gone since today"),
      expect.stringContaining("> Only at night"),
    ]),
  });

  let answer = () => {};
  const answered = new Promise<void>((resolve) => (answer = resolve));
  await page.route("**/issues/1", (route) => answered.then(() => route.continue()));
  await button("It works now").click();
  await button("Close report").click();
  await page.keyboard.press("Escape");
  const stored = () => page.evaluate(() => JSON.stringify(localStorage));
  expect(await stored()).toContain("The photo never appears");
  await button("Logout").click();
  await dialog.getByRole("button", { name: "Logout" }).click();
  // a logout removes the report's title, but keeps its number, so that the user can still close it
  await expect.poll(stored).not.toContain("The photo never appears");
  answer();
  await page.getByRole("link", { name: "Get started" }).click();
  await page.getByRole("textbox").fill(nell.phrase);
  await page.keyboard.press("Enter");
  await button(/^Settings/).click();
  await button("My reports").click();
  await button("Still broken").waitFor();
  expect(await dialog.textContent()).not.toContain("photo");
});
