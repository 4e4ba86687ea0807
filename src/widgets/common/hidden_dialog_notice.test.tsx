/*
 * Checks what happens to open pages and dialogs when an alert takes the user elsewhere, with a
 * test app and the components that draw pages, dialogs and the notice. `openAlert` stands for the
 * alert, `openPageAndType` makes a page with or without typed text, and `getNotice` reads what the
 * user is offered. A hidden page or dialog stays in the document, so the tests check separately
 * whether a field is connected and whether it is on screen.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { useState } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../config/registry.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { HiddenDialogNotice } from "./hidden_dialog_notice.tsx";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { OpenedDialogs, OpenedPages } from "./opened_pages.tsx";

let app: TestApp;
// The app has to exist before anything is rendered, because the components look up their models in
// it. For the same reason `afterEach` unmounts them before it ends the app.
beforeEach(async () => {
  app = await createTestApp();
  the("DrawerPageState").openSection("settings");
  render(
    <>
      <SectionWithDialog />
      <OpenedPages />
      <OpenedDialogs />
      <HiddenDialogNotice />
    </>,
  );
});
afterEach(async () => {
  cleanup();
  await app.end();
});

/** A drawer section whose dialog isn't opened by `Navigation`. */
function SectionWithDialog() {
  // Only the Add button and `onClose` change this state, so the dialog can disappear from the
  // section only if something calls its `onClose`.
  const [isDialogOpen, setDialogOpen] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setDialogOpen(true)}>
        Add
      </button>
      {isDialogOpen && <KuvoDialog title="Add a friend" onClose={() => setDialogOpen(false)} />}
    </>
  );
}

const openAlert = () =>
  act(() => {
    // Hides what is open before the section changes, in the order that an alert needs: the dialogs
    // still belong to the former section here.
    the("HiddenDialogs").closeMenusAndHideDialogs();
    the("DrawerPageState").callSectionFromOutside("stockMarket");
  });
const getNotice = () => screen.queryByText(/still open/)?.textContent;

/** Opens a page with text fields, types in the first one, and returns that. */
async function openPageAndType(text: string) {
  // Several of these pages can be open at once, each with a field of the same label. Remembering
  // the older fields lets the new one be told apart after the page has loaded.
  const olderFields = screen.queryAllByLabelText("URL 1");
  act(() => void the("Navigation").openPage("LockedTabsNavigationExceptionsPage", {}));
  await waitFor(() => expect(screen.getAllByLabelText("URL 1").length).toBeGreaterThan(olderFields.length));
  const field = screen.getAllByLabelText<HTMLInputElement>("URL 1").find((one) => !olderFields.includes(one))!;
  fireEvent.change(field, { target: { value: text } });
  return field;
}
/**
 * A hidden page keeps its fields and their text but isn't displayed as a block.
 */
const isOnScreen = (field: HTMLElement) => field.closest<HTMLElement>("[data-page]")?.style.display === "block";

test("hides pages with unsubmitted text when an alert opens a section, and closes all others", async () => {
  const emptyField = await openPageAndType("");
  openAlert();
  expect([emptyField.isConnected, getNotice()]).toEqual([false, undefined]);

  const field = await openPageAndType("item.php");
  openAlert();
  expect([field.isConnected, isOnScreen(field)]).toEqual([true, false]);
  expect(getNotice()).toBe("The page where you typed is still open.");
  // Returning doesn't close a page in which the user has typed meanwhile.
  const newerField = await openPageAndType("gym.php");
  // The first page comes back on top of the newer one. Closing it below then uncovers the newer
  // page with its text intact.
  fireEvent.click(screen.getByRole("button", { name: "Return to it" }));
  expect([isOnScreen(field), field.value, getNotice()]).toEqual([true, "item.php", undefined]);
  act(() => the("Navigation").closePage());
  expect([isOnScreen(newerField), newerField.value]).toEqual([true, "gym.php"]);
});

test("closes what is hidden once the key is removed or another player signs in, but not for the same player's new key", async () => {
  const user = the("UserController");
  const signIn = (playerId: number, userApiKey: string) =>
    act(async () =>
      user.setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId, userApiKey, userApiKeyValid: true }),
    );
  await signIn(7, "FirstKey");
  // Functions, so that each way of leaving runs only in its own round. The first round starts as
  // player 7 and ends by signing in player 8, who is then the player of the second round.
  const endPlayer = [() => signIn(8, "OtherKey"), () => act(() => user.removeUserAndSignOutOfServers())];
  for (const signPlayerOut of endPlayer) {
    const field = await openPageAndType("item.php");
    // The typed page is open over the section, and queries by role skip inaccessible elements
    // unless `hidden` is set.
    fireEvent.click(screen.getByRole("button", { name: "Add", hidden: true }));
    act(() => void the("Navigation").openDialog("BrowserInfoDialog", {}));
    // One dialog is held by the section and one by `Navigation`. Both kinds have to survive the
    // new key and close when the player leaves.
    await waitFor(() => expect(screen.getAllByRole("dialog", { hidden: true })).toHaveLength(2));
    openAlert();
    // The game rejects the key, and the player enters a new one.
    const { playerId } = user;
    act(user.removeUser);
    // Uses the id read before `removeUser`, so only the key differs.
    await signIn(playerId, "RenewedKey");
    expect([field.isConnected, screen.queryAllByRole("dialog", { hidden: true }).length]).toEqual([true, 2]);
    // The typed page is hidden, too, but the notice speaks of a page only if no dialog is hidden.
    expect(getNotice()).toBe("Your dialog is still open.");

    await signPlayerOut();
    await waitFor(() => expect(screen.queryAllByRole("dialog", { hidden: true })).toEqual([]));
    expect([field.isConnected, getNotice()]).toEqual([false, undefined]);
  }
});
