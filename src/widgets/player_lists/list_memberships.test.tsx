/*
 * Renders the button of a player card and the dialog it belongs to, and operates them as a user
 * would. The providers are real, while the API calls they need are replaced by fixed answers about
 * player 7. Toasts are recorded instead of shown, so that the tests can read their text and run
 * their "Undo" action. Changes made in the dialog reach the button only through the providers,
 * which is what the first test relies on.
 */
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { targetModelFromJson } from "../../models/chaining/target_model.ts";
import { BasicProfileModel } from "../../models/profile/basic_profile_model.ts";
import { LastAction, Life, Status } from "../../models/profile/shared_blocks.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { StakeoutsController } from "../../providers/stakeouts/stakeouts_controller.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { WarController } from "../../providers/war/war_controller.ts";
import { recordToasts } from "../../utils/testing.ts";
import type { ToastRequest } from "../../utils/toasts.ts";
import { ProfileCheckAddButton } from "./profile_check_add_button.tsx";
import ProfileCheckAddDialog from "./profile_check_add_dialog.tsx";

let platform: TestPlatform;
let toasts: ToastRequest[];
/**
 * Has no `factionId`, so the war list is offered only where a test adds one.
 */
const otter = { playerId: 7, playerName: "Otter" };
beforeEach(async () => {
  platform = await createTestPlatform();
  registerAndInitInstance("TargetsProvider", new TargetsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("ChainStatusController", new ChainStatusController());
  registerAndInitInstance("WarController", new WarController());
  registerAndInitInstance("StakeoutsController", new StakeoutsController(() => undefined));
  // Adding a target loads the user's attacks first. An empty list is enough for that step.
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: [] } as never);
  vi.spyOn(ApiCallsV1, "getTarget").mockResolvedValue(targetModelFromJson('{"player_id":7,"name":"Otter","level":3}'));
  vi.spyOn(ApiCallsV1, "getOtherProfileBasic").mockResolvedValue({
    ...BasicProfileModel.createEmptyRecord(),
    playerId: 7,
    status: Status.createEmptyRecord(),
    lastAction: LastAction.createEmptyRecord(),
    life: Life.createEmptyRecord(),
  });
  // The callback returns the whole toast, because the tests need its `action` as well as its text.
  toasts = recordToasts((toast) => toast);
});
// Unmounts the components before the platform ends, so that none of them is still rendered while
// it shuts down.
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
});

/** Finds a button even if a dialog hides it from screen readers. */
const findButton = (name: string) => screen.findByRole("button", { name, hidden: true });
/** Presses a button once it is enabled: it is disabled while its last action is still running. */
async function pressWhenEnabled(name: string) {
  const buttonElement = await findButton(name);
  await waitFor(() => expect(buttonElement).toHaveProperty("disabled", false));
  fireEvent.click(buttonElement);
}

// Both components are rendered side by side, without opening the dialog through the button. Each
// round leaves its list empty again, so the button has to switch back to "Add Otter to a list"
// before the next list starts.
test(`adds a player to a list and removes them again, with "Undo", and updates the button on their card`, async () => {
  render(<ProfileCheckAddButton {...otter} />);
  render(<ProfileCheckAddDialog {...otter} />);
  await findButton("Add Otter to a list");
  for (const list of ["target", "stakeout", "panic target"]) {
    await pressWhenEnabled(`Add ${list}`);
    await findButton("Otter is in your lists");
    await pressWhenEnabled(`Remove ${list}`);
    await findButton("Add Otter to a list");
  }
  // While no toast has an action, the property access throws and `waitFor` tries again. The first
  // match is the toast of the target removal, since targets come first in the loop. Its undo
  // therefore brings back "Remove target".
  const undoAction = await waitFor(() => toasts.find(({ action }) => action)!.action!);
  undoAction.run();
  await findButton("Remove target");
});

// Faction 0 stands for no faction and must give no war button, while 12 gives one. The failed
// request must leave the faction out of the list, so the button still says "Add" at the end.
test("offers the war list only for players with a faction, and reports a faction that the game doesn't know", async () => {
  vi.spyOn(ApiCallsV1, "getFaction").mockResolvedValue(new ApiError({ errorId: 6 }));
  const { rerender } = render(<ProfileCheckAddDialog {...otter} factionId={0} />);
  expect(screen.queryByRole("button", { name: /war/ })).toBeNull();
  rerender(<ProfileCheckAddDialog {...otter} factionId={12} />);
  fireEvent.click(await findButton("Add war faction"));
  await waitFor(() => expect(toasts[0]?.text).toMatch(/error adding Otter's faction/));
  await findButton("Add war faction");
});
