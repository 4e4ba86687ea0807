/*
 * Tests the attacks page against a fresh app for each test, with the API calls replaced by spies.
 * The attacks pass through the real model parser and provider, so the tests cover the path from
 * the response to the visible cards.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { AttackModel } from "../../models/chaining/attack_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import AttacksPage from "./attacks_page.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
// Unmounts the page before the app ends, so that no component is left using its services.
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await app.end();
});

/** Shows attacks of three players on three days in a row. */
function showAttacks() {
  // The base time is noon UTC, and each id adds one day of 86,400 seconds: P1 ends on 16 November,
  // P2 on the 17th and P3 on the 18th. Noon keeps these dates the same in most local time zones.
  const attacks = [1, 2, 3].map((id) => [
    id,
    { attacker_id: id, attacker_name: `P${id}`, timestamp_ended: 1_700_049_600 + id * 86_400 },
  ]);
  const attacksJson = JSON.stringify({ attacks: Object.fromEntries(attacks) });
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue(AttackModel.fromJson(readJsonObject(attacksJson)));
  act(() => the("DrawerPageState").openSection("chaining"));
  render(<AttacksPage />);
}
/**
 * Waits until the button exists, and so also until the attacks have loaded.
 */
const findAddButton = (id: number) =>
  screen.findByRole<HTMLButtonElement>("button", { name: `Add P${id} to your targets` });

test("keeps the loading state on the right player when the attacks are sorted again", async () => {
  // This promise never settles, so the button of P3 stays in its loading state for the whole test.
  vi.spyOn(ApiCallsV1, "getTarget").mockReturnValue(new Promise<TargetModel>(() => undefined));
  showAttacks();
  fireEvent.click(await findAddButton(3));
  // Moves P1 to the top, where P3 was. If cards were matched by position, P1 would now have the
  // disabled button.
  act(() => the("AttacksProvider").sortAttacks("dateAsc"));
  expect([(await findAddButton(1)).disabled, (await findAddButton(3)).disabled]).toEqual([false, true]);
});

test("shows when each attack ended", async () => {
  showAttacks();
  await findAddButton(1);
  const times = screen.getAllByText(/November/);
  // The newest attack comes first. The first 11 characters are exactly the day and month; the
  // clock time after them depends on the time zone.
  expect(times.map((time) => time.textContent?.slice(0, 11))).toEqual(["18 November", "17 November", "16 November"]);
});

test("doesn't remove a target when its add button is tapped twice", async () => {
  vi.spyOn(ApiCallsV1, "getTarget").mockResolvedValue({ ...TargetModel.createEmptyRecord(), playerId: 3, name: "P3" });
  showAttacks();
  fireEvent.click(await findAddButton(3));
  // Waits until the provider has the target, so that the second tap comes after the addition and
  // would remove P3 if it acted as a toggle.
  await vi.waitFor(() => expect(the("TargetsProvider").findTarget(3)).toBeDefined());
  fireEvent.click(await findAddButton(3));
  await screen.findByRole("button", { name: "Remove P3 from your targets" });
  expect(the("TargetsProvider").findTarget(3)).toBeDefined();
});

test("keeps a new target's card until the next refresh while existing targets are hidden, so that it can be removed", async () => {
  const getTarget = vi.spyOn(ApiCallsV1, "getTarget");
  getTarget.mockResolvedValue({ ...TargetModel.createEmptyRecord(), playerId: 2, name: "P2" });
  showAttacks();
  fireEvent.click(await findAddButton(2));
  await screen.findByRole("button", { name: "Remove P2 from your targets" });
  const getNames = () => screen.getAllByRole("article").map((card) => card.getAttribute("aria-label"));
  fireEvent.click(screen.getByRole("button", { name: "Filter out existing targets" }));
  // P2 was a target before the filter was switched on, so its card disappears at once.
  expect(getNames()).toEqual(["P3", "P1"]);
  getTarget.mockResolvedValue({ ...TargetModel.createEmptyRecord(), playerId: 3, name: "P3" });
  fireEvent.click(await findAddButton(3));
  await screen.findByRole("button", { name: "Remove P3 from your targets" });
  // P3 became a target while the filter was already on, so its card stays.
  expect(getNames()).toEqual(["P3", "P1"]);
  await act(() => the("AttacksProvider").refreshAttackList());
  // The refresh applies the filter anew, and P3 is now hidden as well.
  expect(getNames()).toEqual(["P1"]);
});

test("shows no message about loaded attacks after the user has removed their API key", async () => {
  const toastTexts = recordToasts(({ text }) => text);
  the("UserController").setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId: 7, userApiKey: "k" });
  showAttacks();
  await findAddButton(1);
  const clickRefresh = () => fireEvent.click(screen.getByRole("button", { name: "Refresh" }));
  clickRefresh();
  await vi.waitFor(() => expect(toastTexts).toEqual(["Updated with latest attacks!"]));
  clickRefresh();
  // Removes the user while the second refresh is still running, so that its result belongs to a
  // player who is gone.
  act(() => the("UserController").removeUser());
  // Waits for a load before counting, which gives a late toast the time to appear.
  await act(() => the("AttacksProvider").refreshAttackList());
  expect(toastTexts).toHaveLength(1);
});
