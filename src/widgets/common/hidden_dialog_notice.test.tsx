import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { HiddenDialogNotice } from "./hidden_dialog_notice.tsx";
import { OpenedPages } from "./opened_pages.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
  the("DrawerPageState").openSection("settings");
  render(
    <>
      <OpenedPages />
      <HiddenDialogNotice />
    </>,
  );
});
afterEach(async () => {
  cleanup();
  await app.end();
});

const openAlert = () =>
  act(() => {
    the("HiddenDialogs").closeMenusAndHideDialogs();
    the("DrawerPageState").callSectionFromOutside("stockMarket");
  });
const getNotice = () => screen.queryByText(/still open/)?.textContent;

/** Opens a page with text fields, types in the first one, and returns that. */
async function openPageAndType(text: string) {
  const olderFields = screen.queryAllByLabelText("URL 1");
  act(() => void the("Navigation").openPage("LockedTabsNavigationExceptionsPage", {}));
  await waitFor(() => expect(screen.getAllByLabelText("URL 1").length).toBeGreaterThan(olderFields.length));
  const field = screen.getAllByLabelText<HTMLInputElement>("URL 1").find((one) => !olderFields.includes(one))!;
  fireEvent.change(field, { target: { value: text } });
  return field;
}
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
  fireEvent.click(screen.getByRole("button", { name: "Return to it" }));
  expect([isOnScreen(field), field.value, getNotice()]).toEqual([true, "item.php", undefined]);
  act(() => the("Navigation").closePage());
  expect([isOnScreen(newerField), newerField.value]).toEqual([true, "gym.php"]);
});
