import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, registerAndInitInstance } from "../../config/registry.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { WarSettingsSheet } from "./war_settings_sheet.tsx";

let platform: TestPlatform;
let warController: WarController;
beforeEach(async () => {
  platform = await createTestPlatform();
  provide("SettingsProvider", () => new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  // Both members are "Okay" and differ in level and life: Ann has level 90 and 10 of 100 life, Bob
  // level 10 and full life.
  const createMemberJson = (name: string, level: number, life: number) =>
    `{"name":"${name}","level":${level},"lifeCurrent":${life},"lifeMaximum":100,"last_action":{},"status":{"state":"Okay"}}`;
  const members = `{"11":${createMemberJson("Ann", 90, 10)},"12":${createMemberJson("Bob", 10, 100)}}`;
  // The factions have to be stored before the WarController is created below, so that it finds
  // them when it initializes.
  await prefs.setWarFactions([`{"ID":7,"name":"Foes","members":${members}}`]);
  // A value of -1 marks an unknown stat. Only total and strength are known here, which the filter
  // test relies on.
  const [spiedStat, unknownStat] = [{ value: 3_000_000 }, { value: -1 }];
  const spy = {
    total: spiedStat,
    strength: spiedStat,
    speed: unknownStat,
    defense: unknownStat,
    dexterity: unknownStat,
    updatedAt: 1,
  };
  // Only Ann, with id 11, has a spy. The cast lets an object with a single method stand in for the
  // whole controller.
  registerAndInitInstance("SpiesController", { findSpy: (id: string) => (id === "11" ? spy : undefined) } as never);
  warController = registerAndInitInstance("WarController", new WarController());
  render(<WarSettingsSheet open onClose={() => undefined} />);
  // The sheet shows a loading message until the controller is initialized. Waiting here lets the
  // tests use synchronous queries.
  await screen.findByText("Main sort criteria");
});
afterEach(async () => {
  cleanup();
  await platform.end();
});

/**
 * `getByRole` throws unless exactly one element matches, so each tap also checks that the control
 * exists.
 */
const tapControl = (role: string, name: string | RegExp) => fireEvent.click(screen.getByRole(role, { name }));

test("lists favorite sort orders first, and options for okay targets only with hospital orders", () => {
  // The favorites are tapped in the opposite order to the one expected below, so a list that
  // merely appended each new favorite would fail.
  tapControl("button", "Favorite: Sort by Smart Score");
  tapControl("button", "Favorite: Sort by level (des)");
  const sortOrderLabels = screen.getAllByRole("radio").map((radio) => radio.closest("label")?.textContent);
  expect(sortOrderLabels.slice(0, 3)).toEqual(["Sort by level (des)", "Sort by Smart Score", "Sort by level (asc)"]);
  expect(sortOrderLabels).toHaveLength(22);

  // `queryByText` returns null for a missing text, where `getByText` would throw.
  expect(screen.queryByText("Show 'Okay' targets at top")).toBeNull();
  tapControl("radio", "Sort by hosp. time (asc)");
  tapControl("switch", "Show 'Okay' targets at top");
  expect(screen.getByText("Secondary sort:")).toBeTruthy();
  expect(warController.warSettings.okayTargetsAtTop).toBe(true);
  tapControl("radio", "Sort by level (asc)");
  expect(screen.queryByText("Secondary sort:")).toBeNull();
});

test("explains and stores a weight, and updates the preview", async () => {
  tapControl("tab", "Smart Score");
  // A function, because the cards have to be read again after every change.
  const getRanking = () => screen.getAllByRole("article").map((card) => card.textContent);
  expect(getRanking()[0]).toContain("No smart scores selected");
  // A negative weight favors low levels. The expected scores equal 0.3 × (100 − level): 27 for Bob
  // at level 10 and 3 for Ann at level 90.
  fireEvent.change(screen.getByRole("slider", { name: "Level" }), { target: { value: -0.3 } });
  expect(screen.getByText(/Importance/).textContent).toBe("Target: Low level • Importance: Moderate");
  await waitFor(() =>
    expect(getRanking()).toEqual(["#1 BobScore: 27Lvl: 10Level: 27", "#2 AnnScore: 3Lvl: 90Level: 3"]),
  );
  fireEvent.change(screen.getByRole("slider", { name: "Level" }), { target: { value: 0.8 } });
  await waitFor(() => expect(getRanking()[0]).toContain("#1 Ann"));
  tapControl("button", "Activate Smart Score sorting");
  expect(warController.filteredMembers.map(({ member }) => member.name)).toEqual(["Ann", "Bob"]);
  // Storing finishes some time after the change, so the preference is read repeatedly until it
  // matches.
  await waitFor(async () => expect((await prefs.getWarSettings()).weightLevel).toBe(0.8));
});

test("limits typed ranges to the members' values, and sorts minimum and maximum", async () => {
  tapControl("tab", "Filters");
  tapControl("switch", "Enable Filters");
  tapControl("switch", "Fair Fight (max: 3)");
  // Neither member has a fair fight value. The query throws if the text is missing, so it needs no
  // `expect`.
  screen.getByText("Hides 2 targets without a known value");
  // Switched off again so that this filter can't affect the member counts below.
  tapControl("switch", "Fair Fight (max: 3)");
  tapControl("button", "Stats Filter");
  expect(screen.getByRole<HTMLInputElement>("switch", { name: "Speed" }).disabled).toBe(true);
  // Simulates an old speed filter. It must not hide anybody now that no member's speed is known.
  warController.changeSettings({ speedRange: { start: 10, end: 20 } });
  expect(warController.filteredMembers).toHaveLength(2);
  tapControl("button", "Type the range of Strength");
  const rangeDialog = within(screen.getByRole("dialog", { name: "Strength Range" }));
  const typeBound = (label: RegExp, value: string) =>
    fireEvent.change(rangeDialog.getByLabelText(label), { target: { value } });
  typeBound(/Minimum/, "9,999,999");
  typeBound(/Maximum/, "");
  // An empty bound can't be applied, so the button stays disabled until a number is typed.
  expect(rangeDialog.getByRole<HTMLButtonElement>("button", { name: "Apply" }).disabled).toBe(true);
  typeBound(/Maximum/, "5000");
  fireEvent.click(rangeDialog.getByRole("button", { name: "Apply" }));
  // The typed minimum of 9,999,999 is cut to 3,300,000, which is 1.1 times Ann's strength. It then
  // exceeds the maximum of 5,000, so the two change places.
  expect(warController.warSettings.strengthRange).toEqual({ start: 5000, end: 3_300_000 });
  // The strength filter hides Bob, whose strength is unknown.
  expect(warController.filteredMembers.map(({ member }) => member.name)).toEqual(["Ann"]);
});
