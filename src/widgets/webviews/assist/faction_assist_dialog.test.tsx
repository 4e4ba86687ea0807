import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { registerAndInitInstance } from "../../../config/registry.ts";
import { OtherProfileAdapter } from "../../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV2 } from "../../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { firebaseFunctions } from "../../../providers/cloud/firebase_functions.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { SpiesController } from "../../../providers/spies/spies_controller.ts";
import { prefs } from "../../../services/prefs.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { redirectLogTo } from "../../../utils/log.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { PageHandleContext } from "../../common/page_handle.ts";
import FactionAssistDialog from "./faction_assist_dialog.tsx";
import { requestFactionAssistAfterDialog } from "./request_faction_assist.ts";

let platform: TestPlatform;
let removeLogListener: () => void;
const closeDialog = vi.fn();
const getProfile = vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2");
beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  closeDialog.mockReset();
  getProfile.mockResolvedValue(
    OtherProfileAdapter.fromJson(
      readJsonObject(`{"player_id":9,"name":"Bob","level":5,"age":300,"rank":"Average","life":{"current":40,"maximum":90},
        "personalstats":{"drugs":{"xanax":7},"networth":{"total":9},"crimes":{"offenses":{"total":3}}}}`),
    ),
  );
});
afterEach(async () => {
  cleanup();
  await platform.end();
  removeLogListener();
});

async function openAssistDialog() {
  render(
    <PageHandleContext.Provider value={{ id: 1, close: closeDialog }}>
      <FactionAssistDialog playerId={9} />
    </PageHandleContext.Provider>,
  );
  await screen.findByText("Name & Level");
  return screen.queryAllByRole("checkbox").map((box) => (box as HTMLInputElement).checked);
}
const tapFact = (name: RegExp) => fireEvent.click(screen.getByRole("checkbox", { name }));
const tapSend = () => fireEvent.click(screen.getByRole("button", { name: "Send" }));

test("sends only the selected data and remembers the selection", async () => {
  expect(await openAssistDialog()).toEqual([true, true, true, true]);
  screen.getByText("Bob (Lv 5)");
  screen.getByText("X:7 R:0 D:0");
  tapFact(/Age/);
  tapFact(/Xanax/);
  tapSend();
  const [sentFacts] = closeDialog.mock.lastCall!;
  expect(sentFacts).toMatchObject({ attackId: "9", attackName: "Bob", attackLevel: "5", attackLife: "40 / 90" });
  expect(sentFacts).toMatchObject({ attackAge: "", exactStats: "", xanax: "unk", refills: "unk", drinks: "unk" });
  expect(sentFacts.estimatedStats).toMatch(/^[^\n]+\n- Xanax: 7\n- Refills \(E\): 0\n- Drinks \(E\): 0\n\(tap to get/);
  await vi.waitFor(async () => expect((await prefs.getFactionAssistPrefs()).get("age")).toBe(false));

  cleanup();
  expect(await openAssistDialog()).toEqual([true, false, true, false]);
  tapFact(/Life/);
  tapSend();
  expect(closeDialog.mock.lastCall![0]).toMatchObject({ attackName: "Bob", attackLevel: "", attackLife: "" });
});

test("includes spied stats in the first request after the start", async () => {
  await prefs.setOvikSpies(['{"target_id":"9","total":5000}']);
  registerAndInitInstance("SpiesController", new SpiesController());
  await openAssistDialog();
  screen.getByText(/^5\.0K \(STR \?/);
});

test("can ask for help even if the opponent's profile can't be fetched", async () => {
  getProfile.mockResolvedValue(new ApiError({ errorId: 5 }));
  expect(await openAssistDialog()).toEqual([]);
  screen.getByText("ID 9");
  tapSend();
  expect(closeDialog.mock.lastCall![0]).toMatchObject({ attackId: "9", attackName: "", attackLevel: "", xanax: "unk" });
});

test("doesn't repeat a failed request after a change of the user", async () => {
  const user = { playerId: 1, basic: {} };
  registerAndInitInstance("UserController", user as never);
  registerAndInitInstance("Navigation", { openDialog: async () => ({ attackId: "9" }) } as never);
  const uploadUsersProfileDetail = vi.fn();
  registerAndInitInstance("FirestoreHelper", { uploadUsersProfileDetail } as never);
  const toastTexts = recordToasts(({ text }) => text);
  const sendAssistMessage = vi.spyOn(firebaseFunctions, "sendAttackAssistMessage").mockImplementation(async () => {
    user.playerId = 2;
    return -2;
  });
  onTestFinished(() => sendAssistMessage.mockRestore());
  await requestFactionAssistAfterDialog(9);
  expect([sendAssistMessage.mock.calls.length, uploadUsersProfileDetail.mock.calls.length]).toEqual([1, 0]);
  expect(toastTexts).toEqual(["Requesting assistance from faction members!"]);
});
