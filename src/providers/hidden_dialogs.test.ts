/*
 * Checks that a dialog steps aside, together with the pages behind it, when an alert or the
 * notification tray takes the user elsewhere, and that both return afterwards. The router opens
 * alerts in the real navigation state, `HiddenDialogs` tracks the dialog, and `getPlace` sums up
 * where the user is. Each test starts in the friends section, so a return can be checked by
 * comparing places before and after.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../config/registry.ts";
import { createTestApp, registerMock, type TestApp } from "../testing.ts";
import { clock } from "../utils/clock.ts";
import { NotificationAndLinkRouter } from "./notification_and_link_router.ts";

let app: TestApp;
let router: NotificationAndLinkRouter;
const dialog = { pageOrDialogId: undefined, close: vi.fn() };

beforeEach(async () => {
  app = await createTestApp();
  registerMock("OwnStatusController", { statusModel: null });
  const { openSection, bringAppInFrontOfBrowser, callSectionFromOutside, closeMenus } = the("DrawerPageState");
  const shellMethods = { bringAppInFrontOfBrowser, callSectionFromOutside, closeMenus };
  // The methods are passed on without their object, so they must work when detached from
  // `DrawerPageState`. The resolved promise lets the router act without waiting for a start of the
  // app.
  router = new NotificationAndLinkRouter({ whenAppLoaded: Promise.resolve(), ...shellMethods });
  openSection("friends");
});
afterEach(async () => {
  clock.reset();
  await app.end();
});

/**
 * Lists the section first, then the open pages from bottom to top, and last the browser if it is
 * in front, for example friends, ShortcutsPage, browser.
 */
const getPlace = () => [
  the("DrawerPageState").currentSection,
  ...the("Navigation").pages.map(({ name }) => name),
  ...(the("WebViewProvider").browserShowInForeground ? ["browser"] : []),
];

// Each case names the alert, the place it leads to, and the user's own way back: choosing the
// section again, closing the page or leaving the browser.
test.each<[string, string[], () => void]>([
  ["stockMarket", ["stockMarket"], () => the("DrawerPageState").openSection("friends")],
  ["restocks", ["friends", "ShortcutsPage", "ForeignStockPage"], () => the("Navigation").closePage()],
  [
    "energy",
    ["friends", "ShortcutsPage", "browser"],
    () => {
      the("WebViewProvider").browserShowInForeground = false;
    },
  ],
])("hides an open dialog with its page while the user looks at the alert %s: %j", async (payload, expected, goBack) => {
  const { addOpenDialog, isHidden, showAgain } = the("HiddenDialogs");
  void the("Navigation").openPage("ShortcutsPage", {});
  const placeBefore = getPlace();
  const removeClosedDialog = addOpenDialog(dialog);
  // Opens the alert twice, to return once in the user's own way and once with `showAgain`. Both
  // must restore the same place and dialog.
  for (const returnToDialog of [goBack, showAgain]) {
    await router.openNotificationPayload(payload);
    await vi.waitFor(() => expect(getPlace()).toEqual(expected));
    expect(isHidden(dialog)).toBe(true);
    returnToDialog();
    // Lets the browser open the same address again, which it would ignore as a double tap.
    clock.step(2000);
    expect([isHidden(dialog), getPlace()]).toEqual([false, placeBefore]);
  }
  removeClosedDialog();
});

test("returns from split screen to the app and its dialog, not to the browser", async () => {
  const browser = the("WebViewProvider");
  browser.browserShowInForeground = true;
  browser.webViewSplitActive = true;
  the("HiddenDialogs").addOpenDialog(dialog);
  await router.openNotificationPayload("stockMarket");
  // Split screen has to end first. The browser was in front at the start, yet the return must lead
  // to the app alone.
  browser.setSplitScreenPosition("off");
  the("HiddenDialogs").showAgain();
  expect(getPlace()).toEqual(["friends"]);
});

test("keeps the page of a hidden dialog when the user goes on to other sections", async () => {
  const { addOpenDialog, isHidden } = the("HiddenDialogs");
  void the("Navigation").openPage("ShortcutsPage", {});
  const placeBefore = getPlace();
  addOpenDialog(dialog);
  await router.openNotificationPayload("restocks");
  await router.openNotificationPayload("stockMarket");
  the("DrawerPageState").openSection("loot");
  // After two alerts and a change to loot, the dialog still belongs to the friends section, so
  // neither it nor ShortcutsPage may show here.
  expect([isHidden(dialog), getPlace()]).toEqual([true, ["loot"]]);
  the("DrawerPageState").openSection("friends");
  expect([isHidden(dialog), getPlace()]).toEqual([false, placeBefore]);
});

test("shows the stocks of several restock alerts in a single page, except for one whose dialog is open", async () => {
  const getPageCount = () => the("Navigation").pages.length;
  // The first alert opens the page and the second reuses it, so the count stays at 1.
  for (const expectedCount of [1, 1]) {
    await router.openNotificationPayload("restocks");
    expect(getPageCount()).toBe(expectedCount);
  }
  const removeClosedDialog = the("HiddenDialogs").addOpenDialog(dialog);
  // The page now lies behind an open dialog and must stay as it is. The next alert therefore opens
  // a second page, which the one after it reuses.
  for (const expectedCount of [2, 2]) {
    await router.openNotificationPayload("restocks");
    expect(getPageCount()).toBe(expectedCount);
  }
  the("Navigation").closePage();
  expect([getPageCount(), the("HiddenDialogs").isHidden(dialog)]).toEqual([1, false]);
  removeClosedDialog();
});

test("shows the notifications instead of menus and a dialog, which appears again when they close", () => {
  const { addOpenDialog, isHidden } = the("HiddenDialogs");
  const tray = the("NotificationTray");
  const shell = the("DrawerPageState");
  addOpenDialog(dialog);
  shell.setDrawerOpen(true);
  the("WebViewProvider").verticalMenuOpen();
  tray.openTray();
  // Opening the tray closes the drawer and the browser's menu for good, whereas the dialog is only
  // hidden until the tray closes.
  expect([shell.isDrawerOpen, the("WebViewProvider").verticalMenuIsOpen, isHidden(dialog)]).toEqual([
    false,
    false,
    true,
  ]);
  tray.closeTray();
  expect(isHidden(dialog)).toBe(false);
});

test("forgets the pages behind a hidden dialog that closes by itself", async () => {
  const onPageClosed = vi.fn();
  void the("Navigation").openPage("ShortcutsPage", {}).then(onPageClosed);
  const removeClosedDialog = the("HiddenDialogs").addOpenDialog(dialog);
  await router.openNotificationPayload("stockMarket");
  // The page behind the dialog is out of sight but not closed: the promise from `openPage` must
  // stay pending as long as the user could still return.
  expect([onPageClosed.mock.calls.length, the("HiddenDialogs").hasHiddenDialogs]).toEqual([0, true]);
  // With the dialog gone, nothing leads back to its page, so the page closes and its promise
  // resolves. The friends section then opens without it.
  removeClosedDialog();
  await vi.waitFor(() => expect(onPageClosed).toHaveBeenCalledOnce());
  the("DrawerPageState").openSection("friends");
  expect([getPlace(), the("HiddenDialogs").hasHiddenDialogs]).toEqual([["friends"], false]);
});
