/** Settings that exist only in the phone and desktop applications. */
import type { Page } from "playwright";
import { expect, test } from "vitest";
import { openPage, useChromium } from "./chromium";
import { newAccount } from "./people";
import { desktopShell, phoneShell } from "./shells";
import { button, enterKey } from "./steps";

useChromium();

async function openSettings(name: string, prepare: (page: Page) => Promise<unknown>): Promise<Page> {
  const { phrase } = await newAccount(name);
  const page = await openPage("#/login", { prepare });
  await enterKey(page, phrase);
  await button(page, /^Settings/).click();
  return page;
}

test("the desktop settings show the shell's state, and revert a change that the shell rejects", async () => {
  const page = await openSettings(
    "Hanna",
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
  await expect.poll(() => page.evaluate(() => shell.countListeners("desktop", "onUpdateStatus"))).toBe(0);
});

test("the shield button opens the Tor settings, and turning Tor off needs a confirmation", async () => {
  const Tor = {
    startDaemon: { proxyPort: 1 },
    configure: null,
    isUseWithTor: { redirect: false },
    getSettings: { mode: "auto", bridgeType: "NONE", isReady: true },
    getStatus: { state: "RUNNING", progress: 100 },
    verifyTor: { isTor: true, ip: "198.51.100.24" },
  };
  const page = await openSettings("Ines", phoneShell({ Tor }));
  await button(page, /^Chats/).click();
  await button(page, "Tor module is working").click();
  await button(page, "Verify").click();
  await page.getByRole("main").getByText("198.51.100.24").waitFor();
  await page.getByRole("switch", { name: "Use Snowflake", checked: false }).click();
  await page.getByRole("switch", { name: "Use Snowflake", checked: true }).waitFor();
  await page.evaluate(() => shell.emit("Tor", "stateChanged", { state: "FAILED" }));
  await page.getByRole("main").getByText("Error").waitFor();

  const never = page.getByRole("radiogroup").getByText("Never");
  const isChosen = (name: string) => page.getByRole("radio", { name, checked: true }).waitFor();
  await never.click();
  await page.getByText("will expose your real IP address").waitFor();
  await page.keyboard.press("Escape");
  await isChosen("Auto");
  await never.click();
  await page.getByRole("dialog").getByRole("button", { name: "Never" }).click();
  await isChosen("Never");
  await page.getByRole("switch", { name: "Use Snowflake" }).waitFor({ state: "detached" });
  expect(await page.evaluate(() => localStorage.getItem("kavro-chat:tor_mode"))).toBe('"neveruse"');
});

test("the page about the application shows the phone's model and versions", async () => {
  const getInfo = {
    platform: "android",
    manufacturer: "Maker",
    model: "One",
    osVersion: "14",
    webViewVersion: "126.0.1",
  };
  const page = await openSettings("Jonas", phoneShell({ Device: { getInfo } }));
  await button(page, "About").click();
  for (const text of ["Maker One", "126.0.1", "Unavailable"]) await page.getByText(text, { exact: true }).waitFor();
  expect(await button(page, "Desktop").count()).toBe(0);
});
