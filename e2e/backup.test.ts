import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import type { HostContext } from "../host/context.ts";
import { createSettings } from "../host/services/settings_file.ts";
import { UserScriptModel } from "../src/providers/userscripts/user_script_model.ts";
import { encodeScripts } from "../src/services/encoded_scripts.ts";
import { defaultSettings } from "../src/services/prefs_table.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { phoneSize, startApp } from "./app.ts";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const readSettings = async (folder: string) =>
  Object.fromEntries(await createSettings({ folder } as HostContext).all());

async function startAtSettings(given = {}) {
  const app = await startApp({ browser: inject("browser"), size: phoneSize, settings: given });
  onTestFinished(app.end);
  return app;
}

const script = UserScriptModel.fromMetaMap({ name: "Mine", source: "1" }, { customApiKey: "KuvoLocalPlayer2" });

/** Settings that change by themselves. */
const lives =
  /^kuvo_(stats|lastAppUse|autoBackup|fcmToken|ownDetails|alertsToRecover|newToCloud|webView|zendraCalendar)|^_local_user/;

test("restores a backup from its file after all data was lost", async () => {
  const chosen = {
    kuvo_defaultTimeFormat: "12",
    kuvo_theme: "dark",
    kuvo_highlightChatWordsList: ["Mara", "ünï"],
    kuvo_quickItemsHideInventoryCount: true,
    kuvo_travelTicket: "business",
    kuvo_userScriptsList: encodeScripts(writeJson([script])),
  };
  const first = await startAtSettings(chosen);
  await button(first.page, "Use the local game's key").click();
  await first.page.getByText("ZENDRA API USER LOADED").waitFor();
  await button(first.page, "Save").click();
  await first.page.getByRole("textbox", { name: "Encryption key" }).fill(" umbrella-42 ");
  const [download] = await Promise.all([first.page.waitForEvent("download"), button(first.page, "Local Save").click()]);
  const file = join(tmpdir(), `${first.folder.split("/").at(-1)}.kuvo`);
  onTestFinished(() => rm(file, { force: true }));
  await download.saveAs(file);
  await button(first.page, "Yes, it's saved").click();
  await first.page.getByText("Backup saved").waitFor();
  await first.killHost("SIGTERM");
  const before = await readSettings(first.folder);
  expect(before).toMatchObject(chosen);

  const second = await startAtSettings();
  const restore = async (key: string) => {
    const [chooser] = await Promise.all([
      second.page.waitForEvent("filechooser"),
      button(second.page, "Restore").click(),
    ]);
    await chooser.setFiles(file);
    await second.page.getByRole("textbox", { name: "Decryption key" }).fill(key);
    await button(second.page, "OK").click();
  };
  await restore("wrong");
  await second.page.getByText("Invalid key or corrupt file").waitFor();
  await restore("umbrella-42");
  await second.page.getByText(/^Identified \d+ saved preferences/).waitFor();
  // Waits, as the dialog ignores a tap right after the former "OK".
  await second.page.waitForTimeout(300);
  await button(second.page, "OK").click();
  await second.page.getByText("Settings restored").waitFor();
  await second.page.getByText("ZENDRA API USER LOADED").waitFor();
  await second.killHost("SIGTERM");
  const after = await readSettings(second.folder);
  for (const key of Object.keys(defaultSettings).filter((key) => !lives.test(key))) {
    expect([key, after[key]]).toEqual([key, before[key] ?? defaultSettings[key as keyof typeof defaultSettings]]);
  }
});

test("uploads, shares, restores and deletes the online backup by touch", async () => {
  const { page } = await startAtSettings();
  await button(page, "Use the local game's key").tap();
  await page.getByText("ZENDRA API USER LOADED").waitFor();
  const dialog = page.getByRole("dialog");
  const tap = (name: string) => dialog.getByRole("button", { name, exact: true }).tap();
  const open = (name: string) =>
    page
      .locator(".k-part", { has: page.getByRole("heading", { name: "ONLINE BACKUP" }) })
      .getByRole("button", { name, exact: true })
      .tap();
  const fill = (name: string, text: string) => dialog.getByRole("textbox", { name, exact: true }).fill(text);

  await open("Upload settings");
  await tap("Save");
  await page.getByText("Your settings were saved").waitFor();

  await open("Share settings");
  await dialog.getByRole("switch", { name: "Share own backup" }).tap();
  await fill("Share password", " Secret.1");
  await dialog.getByRole("checkbox", { name: /^Shortcuts/ }).tap();
  await tap("Save");
  await page.getByText("Your share settings were saved").waitFor();
  await dialog.getByRole("tab", { name: "IMPORT" }).tap();
  await fill("User ID", "2407919");
  await fill("Remote password", "Secret.1 ");
  await tap("Fetch");
  await dialog.getByText("Available parameters").waitFor();
  expect(await dialog.getByRole("checkbox").filter({ visible: true }).count()).toBe(1);
  await dialog.getByRole("checkbox").filter({ visible: true }).tap();
  await tap("Restore");
  await page.getByText("Settings imported successfully!").waitFor();

  await open("Clear backup");
  await tap("Delete");
  await page.getByText("Your online settings were deleted").waitFor();
  await open("Restore settings");
  await dialog.getByText("No online backup found!").waitFor();
});
