/*
 * Checks that input made during a slow save or add isn't lost, and that long texts are rendered
 * only in part. The tests of slow requests hold a promise open, change a field meanwhile, and then
 * resolve the promise inside `act`, so that React has applied the result before the checks. The
 * cookie tests render the whole cookie section on faked platform calls, the others render single
 * parts.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { Cookie } from "../../platform/web_views.ts";
import { createTestApp } from "../../testing.ts";
import { createTestPage } from "../../widgets/webviews/page/testing.ts";
import { CookiesSection } from "./cookies_section.tsx";
import {
  EditStorageEntryDialog,
  NewStorageEntryForm,
  StorageEntryDetailsDialog,
  StorageEntryRow,
} from "./storage_parts.tsx";
import { WebPageStorageState } from "./storage_state.ts";

// `screen` searches the whole document, so elements left by an earlier test would be found too.
afterEach(cleanup);

test("keeps text that is typed while the previous entry is being added", async () => {
  const pendingAdds: (() => void)[] = [];
  // Resolves to true because the form keeps its texts after a failed add, which would hide what is
  // tested here.
  const addSlowly = () => new Promise<boolean>((done) => pendingAdds.push(() => done(true)));
  render(
    <NewStorageEntryForm fields={[["key", "Key"]]} initialTexts={{ key: "" }} buttonLabel="Add" onAdd={addSlowly} />,
  );
  const textField = screen.getByRole<HTMLInputElement>("textbox");
  // Submits `text`, enters `nextText` before the add ends, and returns what the field holds
  // afterwards.
  const addEntryWhileTyping = async (text: string, nextText: string) => {
    fireEvent.change(textField, { target: { value: text } });
    fireEvent.click(screen.getByRole("button"));
    fireEvent.change(textField, { target: { value: nextText } });
    await act(async () => pendingAdds.pop()?.());
    return textField.value;
  };
  expect(await addEntryWhileTyping("one", "tw")).toBe("tw");
  // Entering the same text again triggers no change event in React, so the form still holds the
  // submitted texts and clears them.
  expect(await addEntryWhileTyping("two", "two")).toBe("");
});

test("keeps the dialog open if the value changes while it is being saved", async () => {
  const pendingSave = Promise.withResolvers<boolean>();
  // Both saves share this promise. It is already resolved at the second click, so that save ends
  // without further help.
  const onSave = vi.fn(() => pendingSave.promise);
  const onClose = vi.fn();
  render(<EditStorageEntryDialog name="Key" value="1" onSave={onSave} onClose={onClose} />);
  const clickSave = () => fireEvent.click(screen.getByRole("button", { name: "Save" }));
  clickSave();
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "12" } });
  await act(async () => pendingSave.resolve(true));
  // The save of "1" succeeded, but the field already holds "12", which closing would discard.
  expect(onClose).not.toBeCalled();
  await act(async () => clickSave());
  expect(onSave).toHaveBeenLastCalledWith("12");
  expect(onClose).toBeCalledTimes(1);
});

/** Opens the cookie list of a web page. `setCookie` controls when saving ends. */
async function openCookies(cookies: readonly Cookie[], setCookie: () => Promise<void>) {
  const app = await createTestApp();
  onTestFinished(app.end);
  Object.assign(app.webViews, { getCookies: async () => cookies, getHttpAuthLogins: async () => [], setCookie });
  // A fake web view with empty storage. `as never` below lets it pass the type check with just
  // these methods.
  const view = {
    getUrl: async () => "https://a.test/",
    getStorageItems: async () => [],
    getStorageUsageAndQuota: async () => undefined,
  };
  const state = new WebPageStorageState(createTestPage({ controller: { view } as never }).page);
  await state.load();
  render(<CookiesSection state={state} />);
  // The tests look for rows and fields right after this, so the section has to be opened here.
  fireEvent.click(screen.getByRole("button", { name: "Cookies" }));
}

test("keeps the dialog open if the cookie's date changes while it is being saved", async () => {
  const pendingSave = Promise.withResolvers<void>();
  const setCookie = vi.fn(() => pendingSave.promise);
  await openCookies([{ name: "a", value: "1" }], setCookie);
  // The row's button gets its name from the cell texts, here the cookie's name and value.
  fireEvent.click(screen.getByRole("button", { name: "a 1" }));
  fireEvent.click(screen.getByRole("button", { name: "Edit" }));
  const clickSave = () => fireEvent.click(screen.getByRole("button", { name: "Save" }));
  clickSave();
  // Changes only the date. The text stays "1", so the dialog's own comparison of texts wouldn't
  // keep it open.
  fireEvent.change(screen.getByLabelText("Expires Date"), { target: { value: "2090-01-01" } });
  await act(async () => pendingSave.resolve());
  // Also proves that the dialog is still open, since `getByRole` throws if there is no "Save"
  // button.
  await act(async () => clickSave());
  expect(setCookie).toHaveBeenLastCalledWith(
    expect.anything(),
    expect.objectContaining({ expiresMs: expect.any(Number) }),
  );
  await waitFor(() => expect(screen.queryByRole("button", { name: "Save" })).toBeNull());
});

test(`keeps "Secure" checked if it is checked while the previous cookie is being added`, async () => {
  const { promise: isAdded, resolve: add } = Promise.withResolvers<void>();
  await openCookies([], () => isAdded);
  const nameField = screen.getByRole<HTMLInputElement>("textbox", { name: "Cookie Name" });
  const secureCheckbox = screen.getByRole<HTMLInputElement>("checkbox", { name: "Secure" });
  fireEvent.change(nameField, { target: { value: "a" } });
  fireEvent.change(screen.getByRole("textbox", { name: "Cookie Value" }), { target: { value: "1" } });
  fireEvent.click(screen.getByRole("button", { name: "Add Cookie" }));
  fireEvent.click(secureCheckbox);
  await act(async () => add());
  // Waits for the form to be cleared first. Otherwise the check below could pass before the add
  // has had its effect.
  await waitFor(() => expect(nameField.value).toBe(""));
  expect(secureCheckbox.checked).toBe(true);
});

test(`renders only the beginning of a long text until the player taps "More"`, () => {
  // 11 characters times 200,000 gives 2.2 million, far above both limits below.
  const longText = "first line\n".repeat(200_000);
  const getTextLength = () => document.body.textContent!.length;
  const doNothing = () => undefined;
  render(
    <StorageEntryRow cellTexts={[longText, longText]} onOpen={doNothing}>
      x
    </StorageEntryRow>,
  );
  expect(getTextLength()).toBeLessThan(2000);
  // Removes the row, so that the next length covers only the dialog.
  cleanup();
  render(
    <StorageEntryDetailsDialog title={longText} value={longText} onEditButtonTap={doNothing} onClose={doNothing} />,
  );
  expect(getTextLength()).toBeLessThan(10_000);
  fireEvent.click(screen.getByRole("button", { name: "More" }));
  // Reads just the value's element, as the title and buttons would add to the text of the whole
  // page.
  expect(document.querySelector(".dt-value")?.textContent).toBe(longText);
});
