/*
 * Tests the shortcuts page as a user meets it, by clicking buttons and filling in fields, and then
 * checks the list held by the real provider. Each test begins with fresh providers on a test
 * platform and the page already drawn. Covered are adding and removing, the checks on a custom
 * shortcut, and editing one that leads to the local game.
 */
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { ShortcutsProvider } from "../../providers/shortcuts_provider.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { redirectLogTo } from "../../utils/log.ts";
import ShortcutsPage from "./shortcuts_page.tsx";

let platform: TestPlatform;
let removeLogListener: () => void;
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  // The providers have to be registered before the render, because the page looks them up in the
  // registry while drawing.
  provide("Navigation", () => new Navigation());
  provide("SettingsProvider", () => new SettingsProvider());
  provide("ShortcutsProvider", () => new ShortcutsProvider());
  render(<ShortcutsPage />);
  // Waits for one of the listed shortcuts, so that a test never starts on an unfinished page.
  await screen.findByText("Visitor Center");
});
afterEach(async () => {
  // The page is unmounted before its platform ends, and the log stays silenced until both are
  // done.
  cleanup();
  await platform.end();
  removeLogListener();
});

const tapButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const typeIntoField = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
const getActiveShortcuts = () => the("ShortcutsProvider").activeShortcuts;

test("adds a shortcut once on a double tap, and keeps its row until the page is reopened", async () => {
  // The pattern matches a row before and after adding, and also the button for a custom shortcut.
  // Only differences between two counts mean something, not the number itself.
  const countAddButtons = () => screen.getAllByRole("button", { name: /^Add |is added$/ }).length;
  const initialButtonCount = countAddButtons();
  const addButton = screen.getByRole("button", { name: "Add Gym" });
  fireEvent.click(addButton);
  // Clicks the same element again without looking it up anew, as the second half of a double tap
  // would.
  fireEvent.click(addButton);
  expect(getActiveShortcuts().map(({ name }) => name)).toEqual(["Gym"]);
  expect([countAddButtons(), screen.getByRole<HTMLButtonElement>("button", { name: "Gym is added" }).disabled]).toEqual(
    [initialButtonCount, true],
  );
  cleanup();
  render(<ShortcutsPage />);
  // The new page has a new state that doesn't know Gym as just added, so its row is gone and the
  // count is one lower.
  expect(countAddButtons()).toBe(initialButtonCount - 1);
  tapButton("Remove Gym");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Add Gym" }).disabled).toBe(false);
  expect(getActiveShortcuts()).toEqual([]);
});

test("requires a name and an https address for a custom shortcut", async () => {
  tapButton("Add a custom shortcut");
  const fieldErrors: [name: string, url: string, error: string][] = [
    ["  ", "", "Cannot be empty!"],
    ["Mine", " ", "Cannot be empty!"],
    ["Mine", "HTTP://example.com", "Invalid, HTTPS needed!"],
    ["Mine", "mailto:otter@example.com", "Not a web address!"],
  ];
  for (const [name, url, error] of fieldErrors) {
    typeIntoField("Name", name);
    typeIntoField("URL", url);
    tapButton("Add");
    // Comparing the whole list proves that exactly one message shows: the earlier error has gone,
    // and the first case reports one problem although both fields are blank.
    expect(screen.getAllByText(/(empty|needed|address)!/).map((node) => node.textContent)).toEqual([error]);
  }
  // A relative address is accepted and stored as a full address in the game.
  typeIntoField("URL", "gym.php");
  fireEvent.click(screen.getByRole("switch", { name: "Icon color overlay:" }));
  fireEvent.click(screen.getByRole("radio", { name: "Globe" }));
  // Choosing the globe takes the colour switch away, and the colour turned on just before is saved
  // as null.
  expect(screen.queryByRole("switch")).toBeNull();
  tapButton("Add");
  // The dialog may leave the page some time after the click, so its absence has to be waited for.
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  const globeIcon = { iconUrl: "images/icons/world_icon.png", iconColor: null };
  expect(getActiveShortcuts()).toMatchObject([
    { name: "Mine", nickname: "Mine", url: getGameUrl("gym.php"), isCustom: true, ...globeIcon },
  ]);
});

test("can edit a shortcut to the local game, although its address has no https", async () => {
  tapButton("Add Messages: Compose");
  fireEvent.click(await screen.findByRole("button", { name: "Edit Messages: Compose" }));
  // The field starts with a different text from the name in the list, yet saving writes to that
  // name.
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Compose Message");
  typeIntoField("Name", "Write");
  tapButton("Save");
  expect(getActiveShortcuts()).toMatchObject([
    { name: "Write", url: `${platform.config.gameSite}/messages.php#/p=compose` },
  ]);
});
