/*
 * Renders the enemy activity section with one faction and one member, and checks that the member
 * stays listed after a day has passed and the roster was replaced. The settings and controllers
 * are registered first, because the components look them up while rendering. FFScouter requests
 * are mocked to report activity.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { FFScouterActivityController } from "../../providers/ffscouter/ffscouter_activity_controller.ts";
import { FFScouterComm } from "../../providers/ffscouter/ffscouter_comm.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { registerMock } from "../../testing.ts";
import { clock } from "../../utils/clock.ts";
import { EnemyActiveHours } from "./enemy_activity.tsx";

test("keeps the most active members while the section stays open for a day", async () => {
  const platform = await createTestPlatform();
  // Registered before the remaining setup, so it also runs if the test fails. Components are
  // unmounted before the platform they use ends.
  onTestFinished(async () => {
    cleanup();
    clock.reset();
    vi.restoreAllMocks();
    await platform.end();
  });
  registerAndInitInstance("SettingsProvider", new SettingsProvider()).ffScouterEnabledStatus = 1;
  registerMock("UserController", { apiKey: "key", alternativeFFScouterKey: "key" });
  const member = { memberId: 11, name: "Ada" };
  // The map's key is the text "11", because the component looks members up by their ID converted
  // to a string.
  const faction = { ID: 5, name: "Fox", hidden: false, members: new Map([["11", member]]) };
  // Shallow observation: assigning new factions triggers a render, while the faction and its map
  // stay plain objects.
  const warController = observable({ factions: [faction] }, undefined, { deep: false });
  const allMemberData = [{ member, spiedTotalOrBattleScore: 5000, strengthAndSource: {} }];
  registerMock("WarController", Object.assign(warController, { allMemberData }) as never);
  const activity = { success: true, data: { bucketSeconds: 3600, buckets: [{ ts: 0, activityScore: 1 }] } };
  for (const request of ["getActivityPlayer", "getActivityFaction"] as const)
    vi.spyOn(FFScouterComm, request).mockResolvedValue(activity as never);
  registerAndInitInstance("FFScouterActivityController", new FFScouterActivityController());

  render(<EnemyActiveHours />);
  fireEvent.click(screen.getByRole("button", { name: "Enemy activity" }));
  await screen.findByText("Ada");
  // Moves the clock by 24 hours, past the lifetime of the cached responses.
  clock.step(86_400_000);
  // The faction keeps its ID and therefore its React key, so the member list stays mounted with
  // its state. The new name proves that a render took place.
  act(() => runInAction(() => Object.assign(warController, { factions: [{ ...faction, name: "Fox II" }] })));
  expect(screen.getByText("Fox II")).toBeTruthy();
  expect(screen.queryByText("Ada")).not.toBeNull();
});
