import type { Page } from "playwright-core";
import { expect, inject, onTestFinished, test } from "vitest";
import { createSettingsStore } from "../host/services/settings_file.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { redirectLogTo } from "../src/utils/log.ts";
import { type App, phoneSize, startApp } from "./app.ts";
import { Fingers } from "./fingers.ts";
import { finishedTourIds } from "./player.ts";

const getButton = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function startAppWithApiKey(settings: Record<string, SettingValue> = {}) {
  const app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), size: phoneSize, settings });
  onTestFinished(app.end);
  await getButton(app.page, "Use the local game's key").click();
  await app.page.getByText("ZENDRA API USER LOADED").waitFor();
  return app;
}

/** Returns the value of every switch and every list of choices on a settings page, by the control's name. */
const getControlValues = async (page: Page, { rootSelector, lastHeading }: SettingsPageCase) => {
  // Waits for the last section, which is drawn later.
  await page.getByRole("heading", { name: lastHeading }).waitFor();
  return page.locator(rootSelector).evaluate((shownPage) => {
    const getName = (control: Element) =>
      (control.getAttribute("aria-labelledby") ?? "")
        .split(" ")
        .map((id) => document.getElementById(id)?.textContent ?? "")[0]!;
    const getValue = (control: Element) =>
      control instanceof HTMLInputElement ? control.checked : control.textContent;
    const controls = shownPage.querySelectorAll("[role=switch], [role=combobox]");
    return Object.fromEntries(Array.from(controls, (control) => [getName(control), getValue(control)]));
  });
};

/** Returns a stored setting while the host runs. */
const readSetting = ({ dataFolder }: App, key: string) => createSettingsStore({ folder: dataFolder }).get(key);

/** Buttons of the dialogs that ask for confirmation, by the name of the control that opens them. */
const confirmButtonByControl: Record<string, string> = {
  "Exit via header double tap": "Disable",
  "Web browser": "Disregard",
};

interface SettingsPageCase {
  name: string;
  /** Selector of the settings page. */
  rootSelector: string;
  /** Heading of the last section. */
  lastHeading: string;
  /** Settings that must be on for all rows to appear. */
  initialSettings?: Record<string, SettingValue>;
  openPage?(page: Page): Promise<void>;
  /**
   * Expected setting by the name of its control, as soon as the test has toggled the switch or chosen the last option.
   * Controls are used from the last to the first.
   */
  settingByControl: Record<string, [key: string, value: SettingValue]>;
}

const settingsPageCases: SettingsPageCase[] = [
  {
    name: "the settings",
    rootSelector: "#app-side",
    lastHeading: "TROUBLESHOOTING",
    initialSettings: { kuvo__appwidgetCooldownTapOpensBrowser: true },
    settingByControl: {
      "Web browser": ["kuvo_defaultBrowser", "external"],
      "Use Profile section shortcuts": ["kuvo_enableShortcuts", false],
      "Profile shortcuts menu": ["kuvo_shortcutMenu", "gridcarousel"],
      "Profile tile type": ["kuvo_shortcutTile", "text"],
      "Show shortcuts edit icon": ["kuvo_showShortcutEditIcon", false],
      "Time format": ["kuvo_defaultTimeFormat", "12"],
      "Time zone": ["kuvo_defaultTimeZone", "zendra"],
      "Show date in clock": ["kuvo_showDateInClockString", "monthfirst"],
      "Seconds in clock": ["kuvo_showSecondsInClock", false],
      "Highlight events": ["kuvo_zctClockHighlightsEvents", false],
      "Discreet local notifications": ["kuvo_discreteNotifications", true],
      "Remove notifications on launch": ["kuvo_removeNotificationsOnLaunch", false],
      "Alerts vibration": ["kuvo_vibrationPattern", "long"],
      "Manual alarm sound": ["kuvo_manualAlarmSound", false],
      "Manual alarm vibration": ["kuvo_manualAlarmVibration", false],
      "Dark mode": ["kuvo_appwidgetDarkMode", true],
      "Remove shortcuts from short layout": ["kuvo_appwidgetRemoveShortcutsOneRowLayout", true],
      "Show wallet money": ["kuvo_appwidgetMoneyEnabled", false],
      "Cooldown tap launches browser": ["kuvo__appwidgetCooldownTapOpensBrowser", false],
      "Cooldown tap opens": ["kuvo__appwidgetCooldownTapOpensBrowserDestination", "faction"],
      "Racing tap opens browser": ["kuvo__appwidgetRacingTapOpensBrowser", true],
      "Spies source": ["kuvo_SpiesSource", "zendrastats"],
      "Allow mixed sources": ["kuvo_allowMixedSpiesSources", false],
      "Use Ovik stats estimates": ["kuvo_ovikStatsEnabledStatus", 0],
      "Nerve bar source": ["kuvo_naturalNerveBarSource", "zendrastats"],
      "Organized Crimes v2 in use": ["kuvo_PlayerAlreadyInOCv2", true],
      "Allow auto rotation": ["kuvo_allowScreenRotation", true],
      "Split screen": ["kuvo_splitScreenWebview", "right"],
      "Split reverts to": ["kuvo_splitScreenRevertsToApp", false],
      "Use Material theme": ["kuvo_useMaterial3Theme", true],
      "Sync app with device theme": ["zendraVesk_syncDeviceTheme", true],
      "Sync app and web themes": ["zendraVesk_syncTheme", false],
      "Dark theme equivalent": ["zendraVesk_themeToSync", "extraDark"],
      "Accessible text colors": ["kuvo_accesibilityNoTextColors", true],
      "Show status color counter": ["kuvo_statusColorWidgetEnabled", false],
      "App bar position": ["kuvo_AppBarPosition", "bottom"],
      "Default launch section": ["kuvo_defaultSection", "tips"],
      "Back button exits app": ["kuvo_onBackButtonAppExit", "exit"],
      "Disable update notification": ["kuvo_updateDialogDisabled", true],
      "Display API call rate": ["kuvo_showApiRateInDrawer", true],
      "Warn max. call rate": ["kuvo_showMaxCallWarning", true],
      "Delay API calls": ["kuvo_delayApiCalls", true],
      "Backup reminders": ["kuvo_autoBackupReminderEnabled", true],
      "Show memory in drawer menu": ["kuvo_showMemoryInDrawer", true],
      "Show memory in browser": ["kuvo_showMemoryInWebview", true],
      "Enable debug messages": ["kuvo_debugMessages", true],
    },
  },
  {
    name: "the browser's settings",
    rootSelector: "[data-page=SettingsBrowserPage]",
    lastHeading: "MAINTENANCE",
    initialSettings: { kuvo_webviewFabEnabled: true, kuvo_fabButtonCount: 2, kuvo__hitInMiniProfileOpensNewTab: true },
    openPage: (page) => getButton(page, "Advanced browser settings").click(),
    settingByControl: {
      "Browser style": ["kuvo_browserStyleAlternativeType", 2],
      "Show load bar": ["kuvo_loadBarBrowser", false],
      "Restore scroll on reload": ["kuvo_restoreScrollAfterReload", false],
      "Refresh method": ["kuvo_browserRefreshMethod", "pull"],
      "Show navigation arrows": ["kuvo_browserShowNavArrowsAppbar", "narrow"],
      "Dismiss keyboard on close": ["kuvo_dismissKeyboardOnBrowserClose", false],
      "Enable custom user scripts": ["kuvo_userScriptsEnabled", false],
      "Notify for Script Updates": ["kuvo_userScriptsNotifyUpdates", false],
      "Use tabs in browser": ["kuvo_useTabsInFullBrowser", false],
      "Automatically change to new tab from link": ["kuvo_automaticChangeToNewTabFromURL", false],
      "Remove unused tabs": ["kuvo_removeUnusedTabs", false],
      "Include locked tabs": ["kuvo_removeUnusedTabsIncludesLocked", true],
      "Inactive for": ["kuvo_removeUnusedTabsRangeDays", 30],
      "Only load tabs when used": ["kuvo_onlyLoadTabsWhenUsed", false],
      "Allow hiding tabs": ["kuvo_useTabsHideFeature", false],
      "Show tab lock warnings": ["kuvo_showTabLockWarnings", false],
      "Full lock navigation opens a new tab": ["kuvo_fullLockNavigationAttemptOpensNewTab", true],
      Enabled: ["kuvo_webviewFabEnabled", false],
      "Expand direction": ["kuvo_webviewFabDirection", "right"],
      "Only in fullscreen": ["kuvo_webviewFabOnlyFullScreen", true],
      "FAB Button 1 action": ["kuvo_fabButtonActions", ["6", "6", "2", "3", "4", "5"]],
      "FAB Button 2 action": ["kuvo_fabButtonActions", ["0", "6", "2", "3", "4", "5"]],
      "FAB Double tap action": ["kuvo_fabDoubleTapAction", 6],
      "FAB Triple tap action": ["kuvo_fabTripleTapAction", 6],
      "Download action": ["kuvo_downloadActionShare", false],
      "Full screen removes widgets": ["kuvo_fullScreenRemovesWidgets", false],
      "Full screen removes chat": ["kuvo_fullScreenRemovesChat", false],
      "Add reload button to tab bar": ["kuvo_fullScreenExtraReloadButton", true],
      "Add close button to tab bar": ["kuvo_fullScreenExtraCloseButton", true],
      "Exit via header double tap": ["kuvo_fullScreenHeaderDoubleTap", false],
      "Full screen extends to top": ["kuvo_fullScreenOverNotch", false],
      "Full screen extends to bottom": ["kuvo_fullScreenOverBottom", false],
      "Full screen extends to sides": ["kuvo_fullScreenOverSides", false],
      "Short tap opens full screen": ["kuvo_fullScreenByShortTap", true],
      "Long tap opens full screen": ["kuvo_fullScreenByLongTap", false],
      "Short/long tap affect KUVO icon": ["kuvo_fullScreenIncludesKUVOButtonTap", true],
      "Notifications open full screen": ["kuvo_fullScreenByNotificationTap", true],
      "Quick items open full screen": ["kuvo_fullScreenByQuickItemTap", true],
      "Short tap opens full screen (Chaining)": ["kuvo_fullScreenByShortChainingTap", true],
      "Long tap opens full screen (Chaining)": ["kuvo_fullScreenByLongChainingTap", true],
      "Deep links open full screen": ["kuvo_fullScreenByDeepLinkTap", true],
      "Deep links open in new tab": ["kuvo_newTabByDeepLinkTap", true],
      "Show chat remove icon": ["kuvo_chatRemovalEnabled", false],
      "Highlight messages in chat": ["kuvo_highlightChat", false],
      "Remove airplane": ["kuvo_removeAirplane", true],
      "Remove quick return button": ["kuvo_removeTravelQuickReturnButton", true],
      "Hide foreign items details": ["kuvo_removeForeignItemsDetails", true],
      "Prevent keyboard on basket click": ["kuvo_preventBasketKeyboard", false],
      "Enable BUY MAX in city shops": ["kuvo_cityShopsBuyMaxEnabled", false],
      "Enable BUY MAX in foreign stocks": ["kuvo_foreignStocksBuyMaxEnabled", false],
      "Warn about chains": ["kuvo_warnAboutChains", false],
      "Warn about stacking": ["kuvo_warnAboutExcessEnergy", false],
      "Energy excess warning": ["kuvo_travelEnergyExcessWarning", false],
      "Nerve excess warning": ["kuvo_travelNerveExcessWarning", false],
      "Life excess warning": ["kuvo_travelLifeExcessWarning", false],
      "Low wallet money": ["kuvo_travelWalletMoneyWarning", false],
      "Drug cooldown warning": ["kuvo_travelDrugCooldownWarning", false],
      "Booster cooldown warning": ["kuvo_travelBoosterCooldownWarning", false],
      "Extra player information": ["kuvo_extraPlayerInformation", false],
      "Show also in attacks": ["kuvo_profileCheckAttackEnabled", false],
      "Show player notes": ["kuvo_notesWidgetEnabledProfile", false],
      "Also if notes are empty": ["kuvo_notesWidgetEnabledProfileWhenEmpty", false],
      "Show networth": ["kuvo_extraPlayerNetworth", true],
      "Show bounty alert": ["kuvo_bountyAlertEnabled", false],
      "Mini-profile name tap opens new tab": ["kuvo__hitInMiniProfileOpensNewTab", false],
      "Automatically change to new tab": ["kuvo__hitInMiniProfileOpensNewTabAndChangeTab", false],
      "Reverse navigation swipe": ["kuvo_browserReverseNavigationSwipe", true],
      "Center text field when editing": ["kuvo_browserCenterEditingTextField", false],
      "Extend page height for keyboard": ["kuvo_browserExtendHeightForKeyboard", true],
      "Cache enabled": ["kuvo_webviewCacheEnabled", false],
      "Restore session cookie": ["kuvo_restoreSessionCookie", true],
      "Do not pause webviews": ["kuvo_browserDoNotPauseWebviews", true],
      "Fast keyboard": ["kuvo_androidFastKeyboard", true],
    },
  },
  {
    name: "the dashboard's options",
    rootSelector: "[data-page=ProfileOptionsPage]",
    lastHeading: "CARDS ORDER",
    async openPage(page) {
      await getButton(page, "Menu").click();
      await page.getByRole("link", { name: "Profile" }).click();
      await getButton(page, "Profile options").click();
    },
    settingByControl: {
      "Show wallet": ["kuvo_showHeaderWallet", false],
      "Show main icons": ["kuvo_showHeaderIcons", false],
      "Show education": ["kuvo_educationBarEnabled", false],
      "Show virus coding": ["kuvo_virusBarEnabled", false],
      "Colored status card": ["kuvo_colorCodedStatusCard", false],
      "Dedicated Travel card": ["kuvo_dedicatedTravelCard", false],
      "Show next Ranked War": ["kuvo_rankedWarsInProfile", false],
      "Show total hours (hide days)": ["kuvo_rankedWarsInProfileShowTotalHours", true],
      "Life bar": ["kuvo_LifeBarOption", "faction"],
      "Show organized crimes": ["kuvo_OCrimesEnabled", false],
      "Show also rented out properties": ["kuvo_showAllRentedOutProperties", true],
      "Show stats chart": ["kuvo_zendraStatsChartEnabled", false],
      "Chart type": ["kuvo_zendraStatsChartType", "pie"],
      "Show both charts": ["kuvo_zendraStatsChartShowBoth", true],
      "Show with card collapsed": ["kuvo_zendraStatsChartInCollapsedMiscCard", false],
      "Expand events": ["kuvo_ExpandEvents", true],
      "Events to show": ["kuvo_eventsShowNumber", 100],
      "Expand messages": ["kuvo_ExpandMessages", true],
      "Messages to show": ["kuvo_messagesShowNumber", 100],
      "Expand basic info": ["kuvo_ExpandBasicInfo", true],
      "Expand networth": ["kuvo_ExpandNetworth", true],
      "Show jobless warning": ["kuvo_joblessWarningEnabled", false],
      "Hide navigation button": ["kuvo_hideProfileFab", true],
    },
  },
];

test.each(settingsPageCases)(
  "stores every switch and choice of $name and keeps it after a restart",
  async (pageCase) => {
    const { rootSelector, initialSettings, openPage, settingByControl } = pageCase;
    const app = await startAppWithApiKey({ kuvo_showCases: finishedTourIds, ...initialSettings });
    const { page } = app;
    // Hides the lines that the settings store logs whenever it is opened.
    onTestFinished(redirectLogTo(() => undefined));
    await openPage?.(page);
    const valuesBefore = await getControlValues(page, pageCase);
    // Skips a switch that opens the terms of a service first, and a list whose choices depend on loaded data.
    for (const name of ["Use FFScouter", "Chart range"]) delete valuesBefore[name];
    expect(Object.keys(valuesBefore).length).toBeGreaterThan(20);
    // Goes backwards, as some switches hide the choices after them.
    for (const [name, value] of Object.entries(valuesBefore).reverse()) {
      const isSwitch = typeof value === "boolean";
      const control = page.locator(rootSelector).getByRole(isSwitch ? "switch" : "combobox", { name, exact: true });
      // Presses the margin first. Playwright scrolls one control after the other to the same place, where the app would
      // ignore the second of two quick taps.
      await page.mouse.click(2, 300);
      await control.click();
      if (!isSwitch) {
        const options = page.getByRole("option");
        const optionTexts = await options.allInnerTexts();
        await options.nth(optionTexts.findLastIndex((text) => text !== value)).click();
      }
      const confirmButtonName = confirmButtonByControl[name];
      if (confirmButtonName) await getButton(page, confirmButtonName).click();
      expect(settingByControl).toHaveProperty([name]);
      const [key, expectedValue] = settingByControl[name]!;
      // Checks each control before the next one is used: if two controls changed each other's setting, both settings
      // would have the expected values in the end.
      await expect
        .poll(async () => {
          const shownValue = isSwitch ? await control.isChecked() : await control.textContent();
          return { name, isChangeShown: shownValue !== value, key, storedValue: await readSetting(app, key) };
        })
        .toEqual({ name, isChangeShown: true, key, storedValue: expectedValue });
    }
    const valuesAfter = await getControlValues(page, pageCase);

    // Closes the client, which would otherwise reload itself when the host starts again.
    await page.goto("about:blank");
    await app.killHost();
    await app.startHostAgain();
    await page.goto(app.url);
    await getButton(page, "Menu").click();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByText("ZENDRA API USER LOADED").waitFor();
    await openPage?.(page);
    expect(await getControlValues(page, pageCase)).toEqual(valuesAfter);
  },
);

test("sorts and hides the entries of the drawer by touch and by keyboard", async () => {
  const { page } = await startAppWithApiKey();
  await getButton(page, "Configure").click();
  const getEntryOrder = () =>
    page.getByRole("button", { name: /^Move / }).evaluateAll((all) => all.map((one) => one.getAttribute("aria-label")));
  await getButton(page, "Move Profile").waitFor();
  const originalOrder = await getEntryOrder();

  const getEntryPoint = async (name: string) => {
    const box = (await page.getByText(name, { exact: true }).last().boundingBox())!;
    return { x: box.x + 20, y: box.y + box.height / 2 };
  };
  const fingers = await Fingers.create(page);
  const [from, to] = [await getEntryPoint("Tips"), await getEntryPoint("Profile")];
  const draggedHandle = page.getByRole("button", { name: "Move Tips", pressed: true });
  await fingers.sendTouchEvent("touchStart", from);
  await draggedHandle.waitFor();
  // Lifts the finger while it still moves, before a slow phone has drawn the movement.
  await Promise.all([fingers.sendTouchEvent("touchMove", to), fingers.sendTouchEvent("touchEnd")]);
  await expect.poll(getEntryOrder).toEqual(["Move Tips", ...originalOrder.filter((name) => name !== "Move Tips")]);

  await getButton(page, "Move Tips").focus();
  await page.keyboard.press("Space");
  await draggedHandle.waitFor();
  await page.keyboard.press("ArrowDown");
  // Expects the position to be announced to screen readers.
  await page.getByText(/^Tips: place 2 of/).waitFor({ state: "attached" });
  await page.keyboard.press("Space");
  await expect.poll(async () => (await getEntryOrder()).slice(0, 2)).toEqual([originalOrder[0], "Move Tips"]);

  await getButton(page, "Hide Tips").click();
  await getButton(page, "Back").click();
  await getButton(page, "Menu").click();
  const links = await page.getByRole("link").allInnerTexts();
  expect(links).toContain("Profile");
  expect(links).not.toContain("Tips");
});

test("goes back one step at a time, and closes the app only from its first page and if the user wants that", async () => {
  const { page } = await startAppWithApiKey();
  // Goes back as a phone's back button does, without any tap on the page.
  const goBack = () => page.evaluate(() => history.back());
  const moveHandle = getButton(page, "Move Profile");
  const aboutLink = page.getByRole("link", { name: "About" });
  await getButton(page, "Configure").click();
  await moveHandle.waitFor();
  await goBack();
  await moveHandle.waitFor({ state: "detached" });
  for (const state of ["visible", "hidden", "visible", "hidden"] as const) {
    await goBack();
    await aboutLink.waitFor({ state });
  }

  await page.getByRole("combobox", { name: "Back button exits app" }).click();
  await page.getByRole("option").last().click();
  // Waits until the list has closed, as "back" would only close the list.
  await page.locator("[role=listbox]").waitFor({ state: "detached" });
  await getButton(page, "Configure").click();
  await moveHandle.waitFor();
  await goBack();
  await moveHandle.waitFor({ state: "detached" });
  await goBack();
  await page.waitForURL("about:blank");
});

test("shows a dark theme from the first frame, even on a light device that last showed another theme", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_theme: "extraDark" },
  });
  onTestFinished(app.end);
  const { page } = app;
  await page.addInitScript(() => {
    const colors = new Set<string>();
    Object.assign(window, { colors });
    const recordColor = () => {
      if (document.body) colors.add(getComputedStyle(document.body).backgroundColor);
      requestAnimationFrame(recordColor);
    };
    recordColor();
  });
  await page.evaluate(() => localStorage.setItem("mui-mode", "light"));
  await page.reload();
  await page.getByRole("button").first().waitFor();
  expect(await page.evaluate(() => [...(window as unknown as { colors: Set<string> }).colors])).toEqual([
    "rgb(0, 0, 0)",
  ]);
});
