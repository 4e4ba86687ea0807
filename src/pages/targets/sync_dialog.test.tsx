import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { TargetsProvider } from "../../providers/targets/targets_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { TargetsSyncDialog } from "./sync_dialog.tsx";

let platform: TestPlatform;
const toastTexts: string[] = [];
let removeLogListener: () => void;
beforeEach(async () => {
  toastTexts.length = 0;
  removeLogListener = redirectLogTo(({ text }) => toastTexts.push(text));
  platform = await createTestPlatform();
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("TargetsProvider", new TargetsProvider());
});
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
  removeLogListener();
});

test("continues an import after the dialog is closed, without closing a later dialog", async () => {
  const ovikResponseBody = new TextEncoder().encode('{"targets":{"7":{"name":"Seven","note":"Easy","color":1}}}');
  vi.spyOn(platform.http, "request").mockResolvedValue({
    status: 200,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: ovikResponseBody,
  });
  vi.spyOn(ApiCallsV2, "getUserTargetsList_v2").mockResolvedValue(null);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
  const targetResponse = Promise.withResolvers<TargetModel>();
  vi.spyOn(ApiCallsV1, "getTarget").mockReturnValue(targetResponse.promise);
  const onClose = vi.fn();
  const { unmount } = render(<TargetsSyncDialog onClose={onClose} />);
  fireEvent.click(screen.getByText("Sync with Ovik"));
  fireEvent.click(await screen.findByText("Import from Ovik"));
  await screen.findByText("Cancel import");
  unmount();
  targetResponse.resolve({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" });
  await vi.waitFor(() => expect(toastTexts.join()).toContain("Imported 1 target and the notes of 0 others"));
  expect(the("TargetsProvider").findTarget(7)).toBeDefined();
  expect(onClose).not.toHaveBeenCalled();
});

test("keeps current and long notes when an import follows an export", async () => {
  const longNote = "x".repeat(200);
  await the("PlayerNotesController").setPlayerNote("7", longNote, "green");
  const targetSeven = { ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" };
  await the("TargetsProvider").restoreTarget(targetSeven);
  let storedOvikNote: object = { note: "Old", color: 3 };
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url, body }) => {
    if (url.includes("/import/")) storedOvikNote = JSON.parse(String(body)).targets[7];
    const ovikResponse = url.includes("/import/")
      ? { message: "No new targets added" }
      : { targets: { 7: storedOvikNote } };
    const bytes = new TextEncoder().encode(JSON.stringify(ovikResponse));
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body: bytes };
  });
  vi.spyOn(ApiCallsV2, "getUserTargetsList_v2").mockResolvedValue(null);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
  const onClose = vi.fn();
  render(<TargetsSyncDialog onClose={onClose} />);
  fireEvent.click(screen.getByText("Sync with Ovik"));
  fireEvent.click(await screen.findByText("Export to Ovik"));
  await screen.findByText("Export to Ovik");
  const importButton = screen.getByRole<HTMLButtonElement>("button", { name: "Import from Ovik" });
  await vi.waitFor(() => expect(importButton.disabled).toBe(false));
  fireEvent.click(importButton);
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled());
  expect(the("PlayerNotesController").getNoteForPlayer("7")).toMatchObject({ note: longNote, color: "green" });
});

test("imports notes only on players about whom the user has none", async () => {
  const notesController = the("PlayerNotesController");
  const longNote = "x".repeat(200);
  const ovikTargets = {
    7: { name: "Seven", note: "", color: 0 },
    8: { name: "Eight", note: "", color: 3 },
    // The note as the app has exported it, shortened. The user has only changed its colour since.
    9: { name: "Nine", note: longNote.slice(0, 127), color: 1 },
    10: { name: "Ten", note: "From the site", color: 2 },
    // A new player who isn't among the app's targets yet.
    11: { name: "Eleven", note: "", color: 3 },
  };
  const ovikResponseBody = new TextEncoder().encode(JSON.stringify({ targets: ovikTargets }));
  vi.spyOn(platform.http, "request").mockResolvedValue({
    status: 200,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: ovikResponseBody,
  });
  vi.spyOn(ApiCallsV2, "getUserTargetsList_v2").mockResolvedValue(null);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
  vi.spyOn(ApiCallsV1, "getTarget").mockResolvedValue({
    ...TargetModel.createEmptyRecord(),
    playerId: 11,
    name: "Eleven",
  });
  for (const playerId of [7, 8, 9, 10])
    await the("TargetsProvider").restoreTarget({ ...TargetModel.createEmptyRecord(), playerId });
  await notesController.setPlayerNote("7", "Slow", "green");
  await notesController.setPlayerNote("8", "", "green");
  await notesController.setPlayerNote("9", longNote, "red");
  await notesController.setPlayerNote("11", "", "green");
  const onClose = vi.fn();
  render(<TargetsSyncDialog onClose={onClose} />);
  fireEvent.click(screen.getByText("Sync with Ovik"));
  fireEvent.click(await screen.findByText("Import from Ovik"));
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled());
  const localTargets = ["7", "8", "9", "10", "11"].map((id) => {
    const { note, color } = notesController.getNoteForPlayer(id) ?? {};
    return [note, color];
  });
  expect(localTargets).toEqual([
    ["Slow", "green"],
    ["", "green"],
    [longNote, "red"],
    ["From the site", "orange"],
    ["", "green"],
  ]);
  expect(toastTexts.join()).toContain("Imported 1 target and the notes of 1 other from");
});

test.each([
  ["Use Ovik's", "", "Moved to Kova"],
  ["Keep mine", "", "Sleeps at noon"],
  ["Use Ovik's", "Pays well", "Pays well"],
])(
  "asks which note to keep if Ovik has another one: %s, new note during the import: '%s'",
  async (answer, newNote, expectedNote) => {
    await the("PlayerNotesController").setPlayerNote("7", "Sleeps at noon", "green");
    await the("TargetsProvider").restoreTarget({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" });
    vi.spyOn(platform.http, "request").mockResolvedValue({
      status: 200,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode('{"targets":{"7":{"name":"Seven","note":"Moved to Kova","color":2}}}'),
    });
    vi.spyOn(ApiCallsV2, "getUserTargetsList_v2").mockResolvedValue(null);
    vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
    const onClose = vi.fn();
    render(<TargetsSyncDialog onClose={onClose} />);
    fireEvent.click(screen.getByText("Sync with Ovik"));
    fireEvent.click(await screen.findByText("Import from Ovik"));
    fireEvent.click(await screen.findByText(answer));
    if (newNote) await the("PlayerNotesController").setPlayerNote("7", newNote, "green");
    await vi.waitFor(() => expect(onClose).toHaveBeenCalled());
    expect(the("PlayerNotesController").getNoteForPlayer("7")).toMatchObject({ note: expectedNote, color: "green" });
  },
);

test("exports the imported notes after an import that has failed for one player", async () => {
  await the("PlayerNotesController").setPlayerNote("7", "", "green");
  await the("TargetsProvider").restoreTarget({ ...TargetModel.createEmptyRecord(), playerId: 7, name: "Seven" });
  let sentTargets: unknown;
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url, body: sentBody }) => {
    if (url.includes("/import/")) sentTargets = JSON.parse(String(sentBody)).targets;
    const ovikResponse = url.includes("/import/")
      ? '{"message":"No new targets added"}'
      : '{"targets":{"7":{"name":"Seven","note":"Moved to Kova","color":1},"8":{"name":"Gone","note":"","color":0}}}';
    const body = new TextEncoder().encode(ovikResponse);
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body };
  });
  vi.spyOn(ApiCallsV2, "getUserTargetsList_v2").mockResolvedValue(null);
  vi.spyOn(ApiCallsV1, "getAttacks").mockResolvedValue({ attacks: null });
  vi.spyOn(ApiCallsV1, "getTarget").mockResolvedValue(new ApiError({ errorId: 6 }));
  render(<TargetsSyncDialog onClose={() => {}} />);
  fireEvent.click(screen.getByText("Sync with Ovik"));
  fireEvent.click(await screen.findByText("Import from Ovik"));
  await vi.waitFor(() => expect(toastTexts.join()).toContain("the notes of 1 other from Ovik, 1 failed"));
  await vi.waitFor(() => expect(screen.getByText("Export to Ovik")).toHaveProperty("disabled", false));
  fireEvent.click(screen.getByText("Export to Ovik"));
  await vi.waitFor(() => expect(sentTargets).toEqual({ 7: { note: "Moved to Kova", color: 1 } }));
});
