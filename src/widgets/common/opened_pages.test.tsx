/*
 * Checks how opened pages and dialogs are stacked, loaded, focused and closed, with a real
 * `Navigation` and mocks for the settings, the browser and the alarms. Each test empties the
 * registry, registers small pages under real page names, renders the layers and then opens pages
 * by name. Calls that change what is shown run inside `act`, so that the observers have rendered
 * again before the next check. The order in which layers open matters in the later tests, because
 * it decides which one is on top.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import { registerPage } from "../../config/pages.ts";
import { clearRegistry, registerAndInitInstance } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { registerMock } from "../../testing.ts";
import { Broadcast } from "../../utils/broadcast.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { MenuButton } from "./menu_button.tsx";
import { findLazyPageComponent, OpenedDialogs, OpenedPages } from "./opened_pages.tsx";
import { Sheet } from "./sheet.tsx";

afterEach(cleanup);

/** Clears the registry and adds only the settings, with nothing but the "back" requests, which are returned. */
function createRegistry() {
  clearRegistry();
  return registerMock("SettingsProvider", { goBackRequests: new Broadcast<true>() }).goBackRequests;
}

test("finds a page's component only while it is registered, also after a new start of the app", async () => {
  // The second round registers another loader under the same name. It would show "before" again if
  // components were cached by name instead of by loader.
  for (const text of ["before", "after"]) {
    createRegistry();
    expect(findLazyPageComponent("section:about")).toBeUndefined();
    registerPage("section:about", async () => ({ default: () => <p>{text}</p> }));
    const View = findLazyPageComponent("section:about")!;
    // A stable component keeps a page mounted from one render to the next.
    expect(findLazyPageComponent("section:about")).toBe(View);
    render(<View />);
    await screen.findByText(text);
    cleanup();
  }
});

test(`shows that a section and a page over it are loading; "back" closes the page that is still loading`, async () => {
  const goBackRequests = createRegistry();
  let deliverFile = () => {};
  // Both loaders wait for this one promise, so neither page can finish loading before
  // `deliverFile` is called.
  const fileRequest = new Promise<void>((done) => {
    deliverFile = done;
  });
  for (const name of ["section:about", "AlternativeKeysPage"] as const) {
    registerPage(name, async () => {
      await fileRequest;
      return { default: () => <p>The page</p> };
    });
  }
  const navigation = registerAndInitInstance("Navigation", new Navigation());
  const Section = findLazyPageComponent("section:about")!;
  render(
    <>
      <Section />
      <OpenedPages />
    </>,
  );
  act(() => void navigation.openPage("AlternativeKeysPage", {}));
  expect(screen.getAllByText("Loading...")).toHaveLength(2);
  // The request is delivered in a microtask, so `act` has to be async to wait for it. The loading
  // notice handles it, because its page is the last one in the list.
  await act(async () => goBackRequests.emitInMicrotask(true));
  expect(screen.getAllByText("Loading...")).toHaveLength(1);
  // Opens the page again while the file is still awaited, to show that closing it during loading
  // doesn't prevent a later opening.
  act(() => void navigation.openPage("AlternativeKeysPage", {}));
  deliverFile();
  expect(await screen.findAllByText("The page")).toHaveLength(2);
  expect(screen.queryByText("Loading...")).toBeNull();
});

test("moves the focus into an opened page and back to where it was, unless another field has the focus by then", async () => {
  createRegistry();
  registerPage("AlternativeKeysPage", async () => ({ default: () => <p>The page</p> }));
  const navigation = registerAndInitInstance("Navigation", new Navigation());
  const openPage = () => void navigation.openPage("AlternativeKeysPage", {});
  render(
    <>
      <MenuButton icon="" label="Opener" actions={[{ label: "Keys", run: openPage }]} />
      <input />
      <OpenedPages />
    </>,
  );
  const opener = screen.getByRole("button");
  const openPageFromMenu = async () => {
    // A simulated click leaves the focus where it was, but the page layer remembers the focused
    // element when it first renders.
    opener.focus();
    fireEvent.click(opener);
    fireEvent.click(screen.getByRole("menuitem"));
    const text = await screen.findByText("The page");
    // The focus may be on the layer itself or on an element within it that contains the text. The
    // next check excludes the body, which contains the text as well.
    expect(document.activeElement?.contains(text)).toBe(true);
    expect(document.activeElement).not.toBe(document.body);
  };
  await openPageFromMenu();
  act(() => navigation.closePage());
  // The focus may return a little later than the page disappears, hence the wait.
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));

  await openPageFromMenu();
  // Simulates a focus that has moved on while the page is open. When the layer is removed, it
  // finds a focused element other than the body and leaves it alone.
  screen.getByRole("textbox").focus();
  act(() => navigation.closePage());
  expect(document.activeElement).toBe(screen.getByRole("textbox"));
});

test("shows an urgent page over an open dialog, and the dialog's state is kept; only the browser covers it", async () => {
  createRegistry();
  // Has to be observable: the layers are observers and would not render again if a plain object
  // changed.
  const browser = registerMock("WebViewProvider", observable({ browserShowInForeground: false }));
  const dialog = (
    <KuvoDialog name="Dialog" onClose={() => undefined}>
      <input />
    </KuvoDialog>
  );
  registerPage("AlternativeKeysPage", async () => ({ default: () => dialog }));
  registerPage("WebViewPanic", async () => ({ default: () => <button type="button">Attack</button> }));
  registerPage("ShortcutsPage", async () => ({ default: () => <button type="button">Add</button> }));
  const navigation = registerAndInitInstance("Navigation", new Navigation());
  render(
    <>
      <OpenedPages />
      <OpenedDialogs />
    </>,
  );
  act(() => void navigation.openDialog("AlternativeKeysPage", {}));
  // Only the DOM element holds this value, so finding "95" at the end proves that the dialog was
  // never mounted anew.
  fireEvent.change(await screen.findByRole("textbox"), { target: { value: "95" } });
  act(() => void navigation.openPage("WebViewPanic", {} as never, true));
  // `findByRole` only finds the page's button if the dialog below the page doesn't hide it from screen readers.
  const attackButton = await screen.findByRole("button", { name: "Attack" });
  expect(screen.queryByRole("textbox")).toBeNull();
  const showBrowser = (isInFront: boolean) =>
    act(() => runInAction(() => Object.assign(browser, { browserShowInForeground: isInFront })));
  showBrowser(true);
  // Uses the element found earlier, as a query by role would not find it while it is hidden. The
  // layer stays mounted under the browser, so the same element becomes visible again below.
  expect(attackButton.checkVisibility()).toBe(false);
  showBrowser(false);
  expect(attackButton.checkVisibility()).toBe(true);
  // Not marked as urgent itself, but opened from an urgent page, so its button must also be
  // reachable in spite of the dialog.
  act(() => void navigation.openPage("ShortcutsPage", {}));
  await screen.findByRole("button", { name: "Add" });
  act(navigation.closeAllPages);
  expect((await screen.findByRole<HTMLInputElement>("textbox")).value).toBe("95");
});

test("keeps the button that stops an alarm reachable when an urgent page opens", async () => {
  createRegistry();
  registerPage("RingingDialog", () => import("../notifications/ringing_dialog.tsx"));
  registerPage("WebViewPanic", async () => ({ default: () => <button type="button">Attack</button> }));
  const ringingAlarms = [
    { id: "1", kind: "alarm", message: "Hospital" },
    { id: "2", kind: "timer", message: "Hospital" },
  ] as const;
  const alarms = registerMock("RingingAlarms", { ringingAlarms, stopAllAlarms: vi.fn() });
  const navigation = registerAndInitInstance("Navigation", new Navigation());
  render(
    <>
      <OpenedPages />
      <OpenedDialogs />
    </>,
  );
  act(() => void navigation.openDialog("RingingDialog", {}));
  await screen.findByRole("button", { name: "Stop" });
  // Two alarms with an equal message are expected to give one line of text.
  expect(screen.getAllByText("Hospital")).toHaveLength(1);
  act(() => void navigation.openPage("WebViewPanic", {} as never, true));
  // Searches by text because this page needn't be accessible by role while the alarm's dialog is
  // open. The "Stop" button must be, as the next line finds it by role.
  await screen.findByText("Attack");
  fireEvent.click(screen.getByRole("button", { name: "Stop" }));
  expect(alarms.stopAllAlarms).toHaveBeenCalled();
});

// Both cases are layers that the browser covers and that come back after the alarm's dialog has
// opened. MUI lets only the topmost modal react to Escape, and a modal that opens again counts as
// the newest.
test.each(["a sheet", "an urgent page"])(
  "Escape stops an alarm that opened while the browser hid %s",
  async (covered) => {
    createRegistry();
    const browser = registerMock("WebViewProvider", observable({ browserShowInForeground: false }));
    registerPage("RingingDialog", () => import("../notifications/ringing_dialog.tsx"));
    const sheet = (
      <Sheet open isAboveFilterBar accessibleName="Filter" onClose={() => undefined}>
        Text
      </Sheet>
    );
    registerPage("ShortcutsPage", async () => ({ default: () => (covered === "a sheet" ? sheet : <p>Text</p>) }));
    const ringingAlarms = [{ id: "1", kind: "alarm", message: "Hospital" }] as const;
    const alarms = registerMock("RingingAlarms", { ringingAlarms, stopAllAlarms: vi.fn() });
    const navigation = registerAndInitInstance("Navigation", new Navigation());
    render(
      <>
        <OpenedPages />
        <OpenedDialogs />
      </>,
    );
    const showBrowser = (isInFront: boolean) =>
      act(() => runInAction(() => Object.assign(browser, { browserShowInForeground: isInFront })));
    // The third argument makes the page urgent, so in the other case the sheet lies in an ordinary
    // page layer.
    act(() => void navigation.openPage("ShortcutsPage", {}, covered === "an urgent page"));
    await screen.findByText("Text");
    // The browser must be in front before the dialog opens. Otherwise the covered layer would
    // simply stay below the dialog, and the order would never be at stake.
    showBrowser(true);
    act(() => void navigation.openDialog("RingingDialog", {}));
    await screen.findByText("Stop");
    showBrowser(false);
    // The key starts at the dialog's button and bubbles up from there, as it would with the focus
    // in the dialog.
    fireEvent.keyDown(screen.getByText("Stop"), { key: "Escape" });
    expect(alarms.stopAllAlarms).toHaveBeenCalled();
  },
);
