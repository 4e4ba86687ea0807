import { expect, test, vi } from "vitest";
import { platform } from "../platform/platform.ts";
import type { UnsavedSetting } from "../platform/settings_cache.ts";
import { createTestApp, registerMock } from "../testing.ts";
import { recordToasts } from "../utils/testing.ts";
import { textsToCopyStream } from "./texts_to_copy.ts";
import { getGameName, keepUnsavedSettings, mergeUnsavedSettings } from "./unsaved_settings.ts";

const createNotes = (...notes: [playerId: string, note: string][]) =>
  JSON.stringify(notes.map(([playerId, note]) => ({ playerId, note })));

test("stores what the user changed offline, together with what another device has changed since", async () => {
  await createTestApp();
  registerMock("UserController", { playerId: 7 });
  const { settings } = platform();
  const changes: UnsavedSetting[] = [
    { key: "kuvo_theme", formerValues: ["light"], value: "dark" },
    {
      key: "kuvo_playerNotes",
      formerValues: [createNotes(["1", ""])],
      value: createNotes(["1", "mine"], ["2", "new"]),
    },
    { key: "kuvo_trades", formerValues: [undefined], value: "a trade of player 7" },
  ];
  keepUnsavedSettings(changes);
  await settings.putAll([
    ["kuvo_theme", "light"],
    ["kuvo_playerNotes", createNotes(["1", "theirs"])],
    ["kuvo_alternativeKeysPlayer", 8],
  ]);
  await mergeUnsavedSettings();
  expect(await settings.get("kuvo_theme")).toBe("dark");
  expect(await settings.get("kuvo_playerNotes")).toBe(createNotes(["1", "theirs"], ["2", "new"]));
  expect(await settings.get("kuvo_trades")).toBeUndefined();
  expect(textsToCopyStream.value).toMatchObject([{ name: "Note on player 1", text: "mine" }]);

  // This client doesn't keep changes again that have been sent from the browser's storage.
  await vi.waitFor(() => expect(Object.keys(localStorage)).toEqual(["kuvo_replacedTexts"]));
  keepUnsavedSettings(changes);
  expect(Object.keys(localStorage)).toEqual(["kuvo_replacedTexts"]);
  const [themeChange, ...otherChanges] = changes;
  keepUnsavedSettings([{ ...themeChange!, value: "extraDark" }, ...otherChanges]);
  expect(Object.keys(localStorage)).toEqual(["kuvo_replacedTexts", expect.stringContaining("kuvo_theme")]);
});

test("keeps a note although the browser has no room for another change, and tells the user", async () => {
  await createTestApp();
  const toasts = recordToasts(({ text }) => text);
  vi.spyOn(localStorage, "setItem").mockImplementationOnce(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  keepUnsavedSettings([
    { key: "kuvo_userScriptsList", formerValues: [""], value: "a long script" },
    { key: "kuvo_playerNotes", formerValues: [undefined], value: createNotes(["1", "mine"]) },
  ]);
  expect(toasts).toEqual([expect.stringContaining("no room")]);
  await mergeUnsavedSettings();
  expect(await platform().settings.get("kuvo_playerNotes")).toBe(createNotes(["1", "mine"]));
});

test("stores unsaved data of a player who has removed their API key on another device", async () => {
  await createTestApp();
  const unsavedSettings = [["kuvo_trades", null, "a trade of player 7"]];
  localStorage.setItem(
    "kuvo_unsavedSettings 1",
    JSON.stringify({ game: getGameName(), player: 7, settings: unsavedSettings }),
  );
  const { settings } = platform();
  await settings.putAll([
    ["kuvo_alternativeKeysPlayer", 7],
    ["kuvo_ownDetails", ""],
  ]);
  await mergeUnsavedSettings();
  expect(await settings.get("kuvo_trades")).toBe("a trade of player 7");
});
