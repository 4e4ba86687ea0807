/*
 * Exercises the shortcuts provider against a fresh test platform per test, checking both its
 * in-memory lists and what ends up in storage. Most tests seed the stored list with JSON texts,
 * let a provider load it, call its methods and then read the list back. Because the provider
 * starts loading in its constructor and saves without being awaited, assertions on loaded or
 * stored state poll until they hold. A restart is simulated by constructing a second provider on
 * the same platform.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerAndInitInstance } from "../config/registry.ts";
import { createCustomShortcut, Shortcut } from "../models/shortcuts/shortcut.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { redirectLogTo } from "../utils/log.ts";
import { ShortcutsProvider } from "./shortcuts_provider.ts";
import { UserController } from "./user_controller.ts";

const storageKey = "kuvo_activeShortcutsList";
const blue = 0xff1976d2;
let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
});
afterEach(async () => {
  await platform.end();
  removeLogListener();
});

const createShortcut = (name: string, url = "https://example.com") =>
  createCustomShortcut({ name, url, iconUrl: "images/icons/home/job.png", color: blue, iconColor: null });
const toJson = (shortcut: Shortcut) => writeJson(Shortcut.toJson(shortcut));
const getNames = (shortcuts: readonly Shortcut[]) => shortcuts.map(({ name }) => name);

/**
 * Seeds the stored list and waits for the load to finish. Without arguments the storage stays as
 * it is, so a second call within a test acts as a restart.
 */
async function loadProvider(...texts: string[]) {
  if (texts.length > 0) await platform.settings.put(storageKey, texts);
  const provider = new ShortcutsProvider();
  // The built-in list is empty until the load assigns it in the same action as the active
  // shortcuts, so a full list means that everything is loaded. The number must follow the
  // predefined shortcuts.
  await vi.waitFor(() => expect(provider.allShortcuts.length).toBe(129));
  return provider;
}
/**
 * Looks up by `originalName`, because editing or restoring a shortcut can change `name`.
 */
const findBuiltIn = (provider: ShortcutsProvider, name: string) =>
  provider.allShortcuts.find(({ originalName }) => originalName === name)!;

/** Returns the names in the stored list, from which the next start and the home-screen widget read. */
async function getStoredNames() {
  const stored = (await platform.settings.get(storageKey)) as string[];
  // Both stores must hold the same list. Callers poll this function, so a write that has reached
  // just one of them leads to a retry.
  expect(await platform.keyValue.get(storageKey)).toEqual(stored);
  return stored.map((text) => readJsonObject(text).text("name"));
}

test("restores order, names, addresses and colours after a restart", async () => {
  const originalProvider = await loadProvider();
  for (const name of ["Gym", "City", "Events"]) originalProvider.activateShortcut(findBuiltIn(originalProvider, name));
  originalProvider.activateShortcut(createShortcut("Mine"));
  // The target index counts without the moved shortcut: Gym, City, Events, Mine becomes City,
  // Events, Mine, and inserting at 2 gives City, Events, Gym, Mine.
  originalProvider.reorderShortcut(originalProvider.activeShortcuts[0]!, 0, 2);
  const appearance = {
    name: "Town",
    url: "https://a.b",
    iconUrl: "images/icons/map/bank.png",
    color: blue,
    iconColor: 1,
  };
  originalProvider.editShortcut(findBuiltIn(originalProvider, "City"), appearance);
  originalProvider.changeShortcutTile("icon");
  originalProvider.changeShortcutMenu("grid");
  // Saves run in the background, so the restart below must wait for the final list or it could
  // load an earlier one.
  await vi.waitFor(async () => expect(await getStoredNames()).toEqual(["Town", "Events", "Gym", "Mine"]));

  const restartedProvider = await loadProvider();
  expect(restartedProvider.activeShortcuts.map(toJson)).toEqual(originalProvider.activeShortcuts.map(toJson));
  // Editing copies the new name to the nickname but leaves `originalName` alone, which is how the
  // load finds the built-in shortcut again.
  expect(restartedProvider.activeShortcuts[0]).toMatchObject({ ...appearance, nickname: "Town", originalName: "City" });
  expect([restartedProvider.shortcutTile, restartedProvider.shortcutMenu]).toEqual(["icon", "grid"]);
});

test("resets a built-in shortcut and deletes a custom one when the player removes them", async () => {
  const provider = await loadProvider();
  const composeShortcut = findBuiltIn(provider, "Messages: Compose");
  const builtInJson = toJson(composeShortcut);
  const customShortcut = createShortcut("Mine");
  const observedNicknames: string[] = [];
  const stop = autorun(() => observedNicknames.push(composeShortcut.nickname));
  // `wipeAllShortcuts` is passed without its object, which works because the provider binds its
  // methods. The first round leaves the custom shortcut active, so activating it again in the
  // second round does nothing.
  for (const removeShortcut of [() => provider.deactivateShortcut(composeShortcut), provider.wipeAllShortcuts]) {
    provider.activateShortcut(composeShortcut);
    provider.activateShortcut(customShortcut);
    provider.editShortcut(composeShortcut, { name: "Write", url: "x", iconUrl: "y", color: 1, iconColor: 2 });
    removeShortcut();
    expect(toJson(composeShortcut)).toBe(builtInJson);
  }
  stop();
  // The autorun records the nickname once at the start, then once per edit and once per reset in
  // each of the two rounds. Activation adds no entry, as it doesn't touch the nickname.
  expect(observedNicknames).toEqual(["Compose Message", "Write", "Compose Message", "Write", "Compose Message"]);
  expect(provider.activeShortcuts).toEqual([]);
  expect(provider.allShortcuts).not.toContain(customShortcut);
  await vi.waitFor(async () => expect(await getStoredNames()).toEqual([]));
});

test("skips only those stored shortcuts that are unreadable or no longer exist", async () => {
  const createGymJson = (fields: object) => writeJson({ originalName: "Gym", name: "G", isCustom: false, ...fields });
  const provider = await loadProvider(
    "not JSON",
    "[]",
    writeJson({ originalName: "Gym" }),
    createGymJson({ color: "Color(0xff112233)", iconColor: 0xff000000 }),
    createGymJson({ url: 5 }),
    writeJson({ originalName: "Closed long ago", isCustom: false }),
    toJson(createShortcut("Mine")),
    createGymJson({}),
  );
  // The last entry refers to the same built-in object as an earlier Gym entry, and the set built
  // during the load keeps it once, at its first position. The closed shortcut matches no built-in
  // one and yields nothing.
  expect(getNames(provider.activeShortcuts)).toEqual(["G", "Mine"]);
  const [first, mine] = provider.activeShortcuts;
  // The entries carry no nickname or icon, so the built-in values stay. Stored black counts as no
  // icon colour.
  expect(first).toMatchObject({ nickname: "Gym", iconUrl: "images/icons/map/gym.png", iconColor: null });
  expect(mine!.color).toBe(blue);
  // The load itself writes the cleaned list, since it differs from the texts that were read.
  await vi.waitFor(async () => expect(await getStoredNames()).toEqual(["G", "Mine"]));
});

test("moves addresses to the current website, except for those that the player changed", async () => {
  // The address of another website, such as a local game.
  const oldSite = "http://old.example";
  // `originalUrl` is the same for each entry, so a `url` ending in `shipped.php` counts as
  // unchanged and any other as the player's choice.
  const createStockShortcutJson = (originalName: string, url: string) =>
    writeJson({ originalName, name: originalName, isCustom: false, url, originalUrl: `${oldSite}/shipped.php` });
  registerAndInitInstance("UserController", new UserController());
  const provider = await loadProvider(
    createStockShortcutJson("Gym", `${oldSite}/shipped.php`),
    createStockShortcutJson("City", `${oldSite}/changed.php`),
    createStockShortcutJson("Forums: Zendra Kuvo", `${oldSite}/shipped.php`),
    toJson(createShortcut("Typed long ago", "forum.example/new")),
  );
  // Gym and the forum thread take their current built-in addresses, while City keeps its changed
  // one, upgraded to https. The custom address was stored without a scheme and gets one.
  expect(provider.activeShortcuts.map(provider.getAddress)).toEqual([
    `${platform.config.gameSite}/gym.php`,
    "https://old.example/changed.php",
    platform.config.serviceUrls.support_thread,
    "https://forum.example/new",
  ]);
});

test("keeps a shortcut that is added while the stored ones are loading", async () => {
  await platform.settings.put(storageKey, [toJson(createShortcut("Old"))]);
  const provider = new ShortcutsProvider();
  // Runs before the load can finish, so nothing is saved yet. The load later appends this shortcut
  // to the stored ones and saves both.
  provider.activateShortcut(createShortcut("New"));
  await vi.waitFor(async () => expect(await getStoredNames()).toEqual(["Old", "New"]));
});

test("replaces or extends the player's shortcuts with a backup", async () => {
  const provider = await loadProvider(toJson(createShortcut("Mine")));
  provider.activateShortcut(findBuiltIn(provider, "Gym"));
  const gym = writeJson({ originalName: "Gym", name: "Renamed", isCustom: false });
  const shortcuts = [gym, toJson(createShortcut("Mine")), toJson(createShortcut("Mine", "https://other")), gym];
  const backup = { shortcuts, shortcutMenu: "grid", shortcutTile: null };
  const damaged = provider.restoreShortcutsFromServerSave({ ...backup, shortcuts: ["{"], overwriteShortcuts: true });
  // Rejects before anything is changed, so the merge below still starts from Mine and Gym.
  await expect(damaged).rejects.toThrow("None of the shortcuts");
  await provider.restoreShortcutsFromServerSave({ ...backup, overwriteShortcuts: false });
  // Gym is already active and keeps its name instead of becoming "Renamed". The first Mine matches
  // in name and address and is skipped, while the second has another address and is added.
  expect(getNames(provider.activeShortcuts)).toEqual(["Mine", "Gym", "Mine"]);
  expect([provider.shortcutMenu, provider.shortcutTile]).toEqual(["grid", "both"]);
  vi.spyOn(platform.settings, "put").mockRejectedValue(new Error("away"));
  // Merging awaits a store of its own, so the caller learns of a failure that the background saves
  // wouldn't pass on.
  await expect(provider.restoreShortcutsFromServerSave({ ...backup, overwriteShortcuts: false })).rejects.toThrow(
    "away",
  );
  vi.restoreAllMocks();

  await provider.restoreShortcutsFromServerSave({ ...backup, overwriteShortcuts: true });
  // Overwriting resolves before its reload ends, hence the polling. Here the backup's name for Gym
  // applies, and its duplicate entry collapses into one.
  await vi.waitFor(() => expect(getNames(provider.activeShortcuts)).toEqual(["Renamed", "Mine", "Mine"]));
  expect(provider.allShortcuts.length).toBe(129);
});

test("fills the player's ids into the addresses of shortcuts that need them", async () => {
  const provider = await loadProvider();
  // Registered after the load, because ids are filled in when an address is requested and not when
  // shortcuts are created.
  const user = registerAndInitInstance("UserController", new UserController());
  user.playerId = 12;
  user.factionId = 34;
  const getPath = (name: string) =>
    provider.getAddress(findBuiltIn(provider, name)).replace(platform.config.gameSite, "");
  expect(getPath("Personal Stats")).toBe("/personalstats.php?ID=12&stats=useractivity&from=1%20month");
  expect(getPath("Forums: My faction")).toBe("/forums.php?p=forums&f=999&b=1&a=34");
  // In a custom shortcut, text that looks like a placeholder stays as typed.
  expect(provider.getAddress(createShortcut("Mine", "https://a/##F##"))).toBe("https://a/##F##");
});
