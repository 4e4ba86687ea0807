import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { ShortcutsProvider } from "../../providers/shortcuts_provider.ts";
import { gameUrl } from "../../services/open_link.ts";
import { onLog } from "../../utils/log.ts";
import ShortcutsPage from "./shortcuts_page.tsx";

let platform: TestPlatform;
let stopLog: () => void;
beforeEach(async () => {
  stopLog = onLog(() => undefined);
  platform = await createTestPlatform();
  provide("Navigation", () => new Navigation());
  provide("SettingsProvider", () => new SettingsProvider());
  provide("ShortcutsProvider", () => new ShortcutsProvider());
  render(<ShortcutsPage />);
  await screen.findByText("Visitor Center");
});
afterEach(async () => {
  cleanup();
  await platform.end();
  stopLog();
});

const tap = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const active = () => the("ShortcutsProvider").activeShortcuts;

test("adds a shortcut once on a double tap, and keeps its row until the page is reopened", async () => {
  const offered = () => screen.getAllByRole("button", { name: /^Add |is added$/ }).length;
  const all = offered();
  const add = screen.getByRole("button", { name: "Add Gym" });
  fireEvent.click(add);
  fireEvent.click(add);
  expect(active().map(({ name }) => name)).toEqual(["Gym"]);
  expect([offered(), screen.getByRole<HTMLButtonElement>("button", { name: "Gym is added" }).disabled]).toEqual([
    all,
    true,
  ]);
  cleanup();
  render(<ShortcutsPage />);
  expect(offered()).toBe(all - 1);
  tap("Remove Gym");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Add Gym" }).disabled).toBe(false);
  expect(active()).toEqual([]);
});

test("requires a name and an https address for a custom shortcut", async () => {
  tap("Add a custom shortcut");
  const errors: [name: string, url: string, error: string][] = [
    ["  ", "", "Cannot be empty!"],
    ["Mine", " ", "Cannot be empty!"],
    ["Mine", "HTTP://example.com", "Invalid, HTTPS needed!"],
    ["Mine", "mailto:otter@example.com", "Not a web address!"],
  ];
  for (const [name, url, error] of errors) {
    type("Name", name);
    type("URL", url);
    tap("Add");
    expect(screen.getAllByText(/(empty|needed|address)!/).map((node) => node.textContent)).toEqual([error]);
  }
  type("URL", "gym.php");
  fireEvent.click(screen.getByRole("switch", { name: "Icon color overlay:" }));
  fireEvent.click(screen.getByRole("radio", { name: "Globe" }));
  expect(screen.queryByRole("switch")).toBeNull();
  tap("Add");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  const globe = { iconUrl: "images/icons/world_icon.png", iconColor: null };
  expect(active()).toMatchObject([
    { name: "Mine", nickname: "Mine", url: gameUrl("gym.php"), isCustom: true, ...globe },
  ]);
});

test("can edit a shortcut to the local game, although its address has no https", async () => {
  tap("Add Messages: Compose");
  fireEvent.click(await screen.findByRole("button", { name: "Edit Messages: Compose" }));
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Compose Message");
  type("Name", "Write");
  tap("Save");
  expect(active()).toMatchObject([{ name: "Write", url: `${platform.config.gameSite}/messages.php#/p=compose` }]);
});
