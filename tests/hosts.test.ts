/** What the settings offer only in a phone or desktop shell. */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { openPage, useChromium } from "./chromium";
import { newAccount } from "./people";
import { desktopShell, phoneShell } from "./shells";

useChromium();

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name });

async function openSettings(prepare: (page: Page) => Promise<unknown>): Promise<Page> {
  const { phrase } = await newAccount("Ada");
  const page = await openPage("#/login", { prepare });
  await page.getByRole("textbox").fill(phrase);
  await page.keyboard.press("Enter");
  await button(page, /^Settings/).click();
  return page;
}

test("the desktop page shows what the shell says, and takes back what the shell refuses", async () => {
  const page = await openSettings(
    desktopShell({
      getDesktopSettings: { closeToTray: false, openAtLogin: true },
      setDesktopSettings: { closeToTray: true, openAtLogin: true },
      getUpdateStatus: { status: "idle", enabled: true },
      checkForUpdates: { error: "No network" },
      quitAndInstallUpdate: null,
    }),
  );
  await button(page, "Desktop").click();
  const isOn = (name: string, checked: boolean) => page.getByRole("switch", { name, checked }).waitFor();
  await isOn("Open at login", true);
  await page.getByRole("switch", { name: "Close to tray", checked: false }).click();
  await isOn("Close to tray", true);
  await page.evaluate(() => (shell.answers.desktop.setDesktopSettings = { error: "refused" }));
  await page.getByRole("switch", { name: "Close to tray" }).click();
  await expect.poll(() => page.evaluate(() => shell.calls.at(-1)!.options)).toEqual({ closeToTray: false });
  await isOn("Close to tray", true);

  await button(page, "Check for updates").click();
  await page.getByText("Update check failed: No network").waitFor();
  const report = (update: object) =>
    page.evaluate((data) => shell.emit("desktop", "onUpdateStatus", data), { enabled: true, ...update });
  await report({ status: "downloading", percent: 42.6 });
  await page.getByText("Downloading update… 43%").waitFor();
  expect(await button(page, "Check for updates").isDisabled()).toBe(true);
  await report({ status: "downloaded", version: "2.0" });
  await button(page, "Restart and install").click();
  expect(await page.evaluate(() => shell.calls.at(-1)!.name)).toBe("quitAndInstallUpdate");
  await button(page, "About").click();
  await expect.poll(() => page.evaluate(() => shell.listening("desktop", "onUpdateStatus"))).toBe(0);
});

test("a phone's page about the application names the phone", async () => {
  const getInfo = {
    platform: "android",
    manufacturer: "Maker",
    model: "One",
    osVersion: "14",
    webViewVersion: "126.0.1",
  };
  const page = await openSettings(phoneShell({ Device: { getInfo } }));
  await button(page, "About").click();
  for (const text of ["Maker One", "126.0.1", "Unavailable"]) await page.getByText(text, { exact: true }).waitFor();
  expect(await button(page, "Desktop").count()).toBe(0);
});
