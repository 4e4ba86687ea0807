import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { createSettingsStore } from "../host/services/settings_file.ts";
import { UserScriptModel } from "../src/providers/userscripts/user_script_model.ts";
import { encodeUserScriptList } from "../src/services/encoded_scripts.ts";
import { defaultSettings } from "../src/services/prefs_table.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { phoneSize, startApp } from "./app.ts";
import { waitUntilNextTapAccepted } from "./fingers.ts";

const getButton = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const readSettings = async (folder: string) => Object.fromEntries(await createSettingsStore({ folder }).getAll());

async function startAppWithSettings(given = {}) {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    size: phoneSize,
    settings: given,
  });
  onTestFinished(app.end);
  return app;
}

const exampleScript = UserScriptModel.fromMetaMap({ name: "Mine", source: "1" }, { customApiKey: "KuvoLocalPlayer2" });

/** Matches the keys of settings that the app changes by itself. */
const selfChangingSettingPattern =
  /^kuvo_(stats|lastAppUse|autoBackup|fcmToken|ownDetails|alertsToRecover|attackSeries|newToCloud|webView|websiteTheme|zendraCalendar)|^_local_user/;

test("restores a backup from its file after all data was lost", async () => {
  const chosenSettings = {
    kuvo_defaultTimeFormat: "12",
    kuvo_theme: "dark",
    kuvo_highlightChatWordsList: ["Mara", "ünï"],
    kuvo_quickItemsHideInventoryCount: true,
    kuvo_travelTicket: "business",
    kuvo_userScriptsList: encodeUserScriptList(writeJson([exampleScript])),
  };
  const firstApp = await startAppWithSettings(chosenSettings);
  await getButton(firstApp.page, "Use the local game's key").click();
  await firstApp.page.getByText("ZENDRA API USER LOADED").waitFor();
  await getButton(firstApp.page, "Save").click();
  await firstApp.page.getByRole("textbox", { name: "Encryption key" }).fill(" umbrella-42 ");
  const [download] = await Promise.all([
    firstApp.page.waitForEvent("download"),
    getButton(firstApp.page, "Local Save").click(),
  ]);
  const backupFile = join(tmpdir(), `${firstApp.sharedFolder.split("/").at(-1)}.kuvo`);
  onTestFinished(() => rm(backupFile, { force: true }));
  await download.saveAs(backupFile);
  await getButton(firstApp.page, "Yes, it's saved").click();
  await firstApp.page.getByText("Backup saved").waitFor();
  await firstApp.killHost("SIGTERM");
  const settingsBefore = await readSettings(firstApp.dataFolder);
  expect(settingsBefore).toMatchObject(chosenSettings);

  const secondApp = await startAppWithSettings();
  const restoreWithKey = async (key: string) => {
    const [chooser] = await Promise.all([
      secondApp.page.waitForEvent("filechooser"),
      getButton(secondApp.page, "Restore").click(),
    ]);
    await chooser.setFiles(backupFile);
    await secondApp.page.getByRole("textbox", { name: "Decryption key" }).fill(key);
    await getButton(secondApp.page, "OK").click();
  };
  await restoreWithKey("wrong");
  await secondApp.page.getByText("Invalid key or corrupt file").waitFor();
  await restoreWithKey("umbrella-42");
  await secondApp.page.getByText(/^Identified \d+ saved preferences/).waitFor();
  await waitUntilNextTapAccepted(secondApp.page);
  await getButton(secondApp.page, "OK").click();
  await secondApp.page.getByText("Settings restored").waitFor();
  await secondApp.page.getByText("ZENDRA API USER LOADED").waitFor();
  await secondApp.killHost("SIGTERM");
  const settingsAfter = await readSettings(secondApp.dataFolder);
  for (const key of Object.keys(defaultSettings).filter((key) => !selfChangingSettingPattern.test(key))) {
    const defaultValue = defaultSettings[key as keyof typeof defaultSettings];
    expect([key, settingsAfter[key] ?? defaultValue]).toEqual([key, settingsBefore[key] ?? defaultValue]);
  }
});

test("uploads, shares, restores and deletes the online backup by touch", async () => {
  const { page } = await startAppWithSettings();
  await getButton(page, "Use the local game's key").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  const dialog = page.getByRole("dialog");
  const tapDialogButton = (name: string) => dialog.getByRole("button", { name, exact: true }).tap();
  const openBackupDialog = (name: string) =>
    page
      .locator(".k-part", { has: page.getByRole("heading", { name: "ONLINE BACKUP" }) })
      .getByRole("button", { name, exact: true })
      .tap();
  const fillField = (name: string, text: string) => dialog.getByRole("textbox", { name, exact: true }).fill(text);

  await openBackupDialog("Upload settings");
  await tapDialogButton("Save");
  await page.getByText("Your settings were saved").waitFor();

  await openBackupDialog("Share settings");
  await dialog.getByRole("switch", { name: "Share own backup" }).tap();
  await fillField("Share password", " Secret.1");
  await dialog.getByRole("checkbox", { name: /^Shortcuts/ }).tap();
  await tapDialogButton("Save");
  await page.getByText("Your share settings were saved").waitFor();
  await dialog.getByRole("tab", { name: "IMPORT" }).tap();
  await fillField("User ID", "2407919");
  await fillField("Remote password", "Secret.1 ");
  await tapDialogButton("Fetch");
  await dialog.getByText("Available parameters").waitFor();
  expect(await dialog.getByRole("checkbox").filter({ visible: true }).count()).toBe(1);
  await dialog.getByRole("checkbox").filter({ visible: true }).tap();
  await tapDialogButton("Restore");
  await page.getByText("Settings imported successfully!").waitFor();

  await openBackupDialog("Clear backup");
  await tapDialogButton("Delete");
  await page.getByText("Your online settings were deleted").waitFor();
  await openBackupDialog("Restore settings");
  await dialog.getByText("No online backup found!").waitFor();
});
