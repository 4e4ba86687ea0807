import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { provide, register } from "../../config/registry.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { WarSettingsSheet } from "./war_settings_sheet.tsx";

let platform: TestPlatform;
let war: WarController;
beforeEach(async () => {
  platform = await testPlatform();
  provide("SettingsProvider", () => new SettingsProvider());
  register("UserController", new UserController());
  const member = (name: string, level: number, life: number) =>
    `{"name":"${name}","level":${level},"lifeCurrent":${life},"lifeMaximum":100,"last_action":{},"status":{"state":"Okay"}}`;
  const members = `{"11":${member("Ann", 90, 10)},"12":${member("Bob", 10, 100)}}`;
  await prefs.setWarFactions([`{"ID":7,"name":"Foes","members":${members}}`]);
  const [seen, unseen] = [{ value: 3_000_000 }, { value: -1 }];
  const spy = { total: seen, strength: seen, speed: unseen, defense: unseen, dexterity: unseen, updatedAt: 1 };
  register("SpiesController", { find: (id: string) => (id === "11" ? spy : undefined) } as never);
  war = register("WarController", new WarController());
  render(<WarSettingsSheet open onClose={() => undefined} />);
  await screen.findByText("Main sort criteria");
});
afterEach(async () => {
  cleanup();
  await platform.end();
});

const tap = (role: string, name: string | RegExp) => fireEvent.click(screen.getByRole(role, { name }));

test("lists favorite sort orders first, and options for okay targets only with hospital orders", () => {
  tap("button", "Favorite: Sort by Smart Score");
  tap("button", "Favorite: Sort by level (des)");
  const orders = screen.getAllByRole("radio").map((radio) => radio.closest("label")?.textContent);
  expect(orders.slice(0, 3)).toEqual(["Sort by level (des)", "Sort by Smart Score", "Sort by level (asc)"]);
  expect(orders).toHaveLength(22);

  expect(screen.queryByText("Show 'Okay' targets at top")).toBeNull();
  tap("radio", "Sort by hosp. time (asc)");
  tap("switch", "Show 'Okay' targets at top");
  expect(screen.getByText("Secondary sort:")).toBeTruthy();
  expect(war.warSettings.okayTargetsAtTop).toBe(true);
  tap("radio", "Sort by level (asc)");
  expect(screen.queryByText("Secondary sort:")).toBeNull();
});

test("explains and stores a weight, and updates the preview", async () => {
  tap("tab", "Smart Score");
  const ranking = () => screen.getAllByRole("article").map((card) => card.textContent);
  expect(ranking()[0]).toContain("No smart scores selected");
  fireEvent.change(screen.getByRole("slider", { name: "Level" }), { target: { value: -0.3 } });
  expect(screen.getByText(/Importance/).textContent).toBe("Target: Low level • Importance: Moderate");
  await waitFor(() => expect(ranking()).toEqual(["#1 BobScore: 27Lvl: 10Level: 27", "#2 AnnScore: 3Lvl: 90Level: 3"]));
  fireEvent.change(screen.getByRole("slider", { name: "Level" }), { target: { value: 0.8 } });
  await waitFor(() => expect(ranking()[0]).toContain("#1 Ann"));
  tap("button", "Activate Smart Score sorting");
  expect(war.visibleMembers.map(({ member }) => member.name)).toEqual(["Ann", "Bob"]);
  await waitFor(async () => expect((await prefs.getWarSettings()).weightLevel).toBe(0.8));
});

test("limits typed ranges to the members' values, and sorts minimum and maximum", async () => {
  tap("tab", "Filters");
  tap("switch", "Enable Filters");
  tap("switch", "Fair Fight (max: 3)");
  screen.getByText("Hides 2 targets without a known value");
  tap("switch", "Fair Fight (max: 3)");
  tap("button", "Stats Filter");
  expect(screen.getByRole<HTMLInputElement>("switch", { name: "Speed" }).disabled).toBe(true);
  // This filter was set when a member's speed was known.
  war.changeSettings({ speedRange: { start: 10, end: 20 } });
  expect(war.visibleMembers).toHaveLength(2);
  tap("button", "Type the range of Strength");
  const dialog = within(screen.getByRole("dialog", { name: "Strength Range" }));
  const type = (label: RegExp, value: string) => fireEvent.change(dialog.getByLabelText(label), { target: { value } });
  type(/Minimum/, "9,999,999");
  type(/Maximum/, "");
  expect(dialog.getByRole<HTMLButtonElement>("button", { name: "Apply" }).disabled).toBe(true);
  type(/Maximum/, "5000");
  fireEvent.click(dialog.getByRole("button", { name: "Apply" }));
  expect(war.warSettings.strengthRange).toEqual({ start: 5000, end: 3_300_000 });
  // Bob's strength is unknown, so the filter hides him.
  expect(war.visibleMembers.map(({ member }) => member.name)).toEqual(["Ann"]);
});
