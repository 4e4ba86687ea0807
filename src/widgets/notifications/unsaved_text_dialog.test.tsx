import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../config/registry.ts";
import { NotificationAndLinkRouter } from "../../providers/notification_and_link_router.ts";
import { apiKeyPlaceholder, UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { openDraft } from "../../services/drafts.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { startTrackingTypedText } from "../../utils/unsaved_fields.ts";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { OpenedDialogs, OpenedPages } from "../common/opened_pages.tsx";

let app: TestApp;
let router: NotificationAndLinkRouter;
const channel = { id: "alerts", name: "Alerts", description: "" };

beforeEach(async () => {
  app = await createTestApp();
  const shell = the("DrawerPageState");
  router = new NotificationAndLinkRouter({
    whenAppLoaded: Promise.resolve(),
    bringAppInFrontOfBrowser: shell.bringAppInFrontOfBrowser,
    callSectionFromOutside: shell.callSectionFromOutside,
    closeMenus: shell.closeMenus,
    closeMenusAndDialogs: shell.closeMenusAndDialogs,
  });
  router.startListening();
  await the("NotificationTray").start();
  shell.openSection("friends");
  startTrackingTypedText();
  render(
    <>
      <div id="app-side">
        <SectionWithDialog />
        <OpenedPages />
      </div>
      <OpenedDialogs />
    </>,
  );
});
afterEach(async () => {
  cleanup();
  await app.end();
});

/** A drawer section with a field, and a dialog that isn't opened by `Navigation`. */
function SectionWithDialog() {
  const [isDialogOpen, setDialogOpen] = useState(false);
  const [nick, setNick] = useState({ text: "", isStored: true });
  return (
    <>
      <form>
        <input aria-label="Section" />
      </form>
      <button type="button" onClick={() => setDialogOpen(true)}>
        Add
      </button>
      {isDialogOpen && (
        <KuvoDialog title="Add a friend" onClose={() => setDialogOpen(false)}>
          <input aria-label="Friend" defaultValue="Marta" />
          <input
            aria-label="Nick"
            data-unsaved={!nick.isStored}
            value={nick.text}
            onChange={({ target }) => setNick({ text: target.value, isStored: false })}
            onBlur={() => setNick({ ...nick, isStored: true })}
          />
        </KuvoDialog>
      )}
    </>
  );
}

const openDialog = () => fireEvent.click(screen.getByRole("button", { name: "Add", hidden: true }));
const openPage = () => act(() => void the("Navigation").openPage("LockedTabsNavigationExceptionsPage", {}));
async function type(label: string, text: string) {
  const field = (await screen.findAllByLabelText<HTMLInputElement>(label))[0]!;
  act(() => field.focus());
  fireEvent.change(field, { target: { value: text } });
  return field;
}
const showAlert = (payload: string, more = {}) =>
  app.notifications.show({ purpose: "alert", id: 1, title: "T", body: "", payload, channel, ...more });
const tapAlert = () => act(() => app.notifications.emitResponse({ purpose: "alert", id: 1 }));
const getAlertCount = async () => (await app.notifications.getShownNotifications()).length;

async function typeReply() {
  act(() => void the("ChatReplies").openReply("faction-1", { notificationId: 2, title: "Ann", body: "Hi" }));
  await type("Type your reply", "On my way");
}

/** Opens a note with text that was typed before a reload of the app. */
async function reopenUnsavedNote() {
  openDraft(`note ${the("UserController").playerId} 7`, "Note", "", String).save({ text: "Hits b" });
  act(() => void the("Navigation").openDialog("PlayerNotesDialog", { playerId: "7", playerName: "Otter" }));
  await screen.findByDisplayValue("Hits b");
}

/** Sets a userscript's own API key in the small dialog for that, without saving the script. */
async function setScriptKey() {
  const script = UserScriptModel.fromMetaMap({ name: "Prices", source: apiKeyPlaceholder });
  act(() => void the("Navigation").openDialog("UserScriptsAddDialog", { script }));
  for (const button of ["Set API Key", "Understood"])
    fireEvent.click(await screen.findByRole("button", { name: button }));
  await type("Custom script API key", "Abcd");
  fireEvent.click(screen.getAllByRole("button", { name: "Save" }).at(-1)!);
  await screen.findByRole("button", { name: "Edit API Key", hidden: true });
}

test.each<[string, () => unknown, string, boolean]>([
  ["text in a dialog", async () => [openDialog(), await type("Friend", "Piet")], "energy", true],
  ["a stored text in a dialog", async () => [openDialog(), await type("Friend", "Marta")], "energy", false],
  [
    "text in a page, which stays below the browser",
    async () => [openPage(), await type("URL 1", "a")],
    "energy",
    false,
  ],
  ["text in a page, which a section closes", async () => [openPage(), await type("URL 1", "a")], "stockMarket", true],
  ["text in a section, which stays", () => type("Section", "a"), "stockMarket", false],
  ["a reply to a chat message, which is kept", typeReply, "energy", false],
  ["a text that is stored on leaving its field", async () => [openDialog(), await type("Nick", "a")], "energy", false],
  ["a restored text in a dialog", reopenUnsavedNote, "energy", true],
  ["a key that its dialog no longer shows", setScriptKey, "energy", true],
])("asks before an alert opens only if typed text would be lost: %s, %s", async (_, typeText, payload, expected) => {
  await typeText();
  await showAlert(payload);
  const browser = the("WebViewProvider");
  await tapAlert();
  if (expected) await screen.findByText("Open the alert?");
  else
    await waitFor(() =>
      expect(browser.browserShowInForeground || the("DrawerPageState").currentSection === payload).toBe(true),
    );
  expect(screen.queryByText("Open the alert?") !== null).toBe(expected);
});

test("opens the alert that the user has tapped last, and keeps the other one", async () => {
  openDialog();
  await type("Friend", "Piet");
  await showAlert("restocks", { id: 1 });
  await showAlert("stockMarket", { id: 2 });
  for (const id of [1, 2]) {
    await act(() => app.notifications.emitResponse({ purpose: "alert", id }));
    await screen.findByText("Open the alert?");
  }
  fireEvent.click(await screen.findByRole("button", { name: "Open", hidden: true }));
  await waitFor(async () => expect(await app.notifications.getShownNotifications()).toMatchObject([{ id: 1 }]));
  expect([the("DrawerPageState").currentSection, the("Navigation").pages]).toEqual(["stockMarket", []]);
});

test("changes nothing if the user stays, and else closes all dialogs but missed alerts", async () => {
  openPage();
  openDialog();
  const field = await type("Friend", "Piet");
  for (const openOtherDialog of [
    () => the("Navigation").openDialog("BrowserInfoDialog", {}),
    () => the("Navigation").openDialog("MissedStockAlertsDialog", { text: "TCS rose" }),
  ])
    act(() => void openOtherDialog());
  const getDialogCount = () => screen.queryAllByRole("dialog", { hidden: true }).length;
  await waitFor(() => expect(getDialogCount()).toBe(3));
  const answer = async (button: string) => {
    await tapAlert();
    fireEvent.click(await screen.findByRole("button", { name: button, hidden: true }));
  };
  await showAlert("stockMarket");
  await answer("Stay here");
  await waitFor(() => expect(getDialogCount()).toBe(3));
  expect([field.value, the("Navigation").pages.length, await getAlertCount()]).toEqual(["Piet", 1, 1]);

  await answer("Open");
  await waitFor(async () => expect(await getAlertCount()).toBe(0));
  await waitFor(() => expect(getDialogCount()).toBe(1));
  expect(screen.getByText("TCS rose")).toBeTruthy();
  expect([the("DrawerPageState").currentSection, the("Navigation").pages]).toEqual(["stockMarket", []]);

  openDialog();
  fireEvent.click(screen.getByRole("button", { name: "Stock Exchange", hidden: true }));
  await waitFor(() => expect(getDialogCount()).toBe(0));
});

test("doesn't close a page with typed text when the game rejects the API key", async () => {
  openPage();
  const field = await type("URL 1", "item.php");
  const getSectionAfterRejection = () => {
    act(the("DrawerPageState").openApiKeyForm);
    return the("DrawerPageState").currentSection;
  };
  expect(getSectionAfterRejection()).toBe("friends");
  fireEvent.change(field, { target: { value: "" } });
  expect(getSectionAfterRejection()).toBe("settings");
});
