import { beforeEach, expect, onTestFinished, test } from "vitest";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { createTestApp } from "../../../testing.ts";
import { WebviewHandlers } from "../handlers/webview_handlers.ts";
import { applyAppThemeToWebsiteModule } from "./session.ts";
import { createTestPage } from "./testing.ts";

/** The theme that the game's website has stored. */
let storedTheme: string;
/** The changes of its theme that the website has yet to report to the app. */
let reports: string[];

beforeEach(async () => {
  storedTheme = "light";
  reports = [];
  const app = await createTestApp();
  onTestFinished(app.end);
});

/** Opens a page of the game, which begins with the website's stored theme. */
async function openGamePage() {
  const state = { theme: "", isBeingReplaced: false };
  const window = {
    dispatchEvent({ detail }: CustomEvent) {
      if (state.isBeingReplaced) return;
      storedTheme = state.theme = detail.checked ? "dark" : "light";
      reports.push(storedTheme);
    },
  };
  const document = { body: { classList: { contains: () => state.theme === "dark" } } };
  const { page } = createTestPage({
    controller: {} as never,
    runScript: async (source) =>
      new Function("window", "document", "location", `return ${source}`)(window, document, {
        origin: platform().config.gameSite,
      }),
  });
  const module = applyAppThemeToWebsiteModule(page);
  onTestFinished(module.dispose!);
  const load = async () => {
    Object.assign(state, { theme: storedTheme, isBeingReplaced: false });
    await module.onLoadStop!("");
  };
  await load();
  return Object.assign(state, { load });
}

test("gives all open pages of the game a new theme, also one that doesn't hear the change as it is being replaced", async () => {
  const theme = the("ThemeProvider");
  const [page, otherPage] = [await openGamePage(), await openGamePage()];
  theme.changeTheme("extraDark");
  expect([page.theme, otherPage.theme]).toEqual(["dark", "dark"]);

  page.isBeingReplaced = otherPage.isBeingReplaced = true;
  theme.changeTheme("light");
  await page.load();
  expect([page.theme, storedTheme]).toEqual(["light", "light"]);

  theme.changeTheme("dark");
  page.isBeingReplaced = otherPage.isBeingReplaced = true;
  theme.changeTheme("light");
  await page.load();
  expect(page.theme).toBe("light");
});

test("leaves the website the theme that it had before the app's first change, and one that the user chooses there", async () => {
  storedTheme = "dark";
  const page = await openGamePage();
  expect(page.theme).toBe("dark");
  the("ThemeProvider").changeTheme("dark");
  await page.load();
  storedTheme = "light";
  await page.load();
  expect(page.theme).toBe("light");
  the("SettingsProvider").syncZendraWebTheme = false;
  the("ThemeProvider").changeTheme("light");
  the("ThemeProvider").changeTheme("dark");
  await page.load();
  expect(page.theme).toBe("light");
});

test("ends with the last of two quick changes, although the website reports each of them late", async () => {
  const page = await openGamePage();
  const theme = the("ThemeProvider");
  const { webThemeChange } = WebviewHandlers.addThemeChangeHandler(the("SettingsProvider"), theme, {
    addHandler() {},
  } as never);
  theme.changeTheme("dark");
  theme.changeTheme("light");
  for (let reportCount = 0; reportCount < 5 && reports.length > 0; reportCount++) webThemeChange([reports.shift()]);
  expect([reports, theme.currentTheme, page.theme]).toEqual([[], "light", "light"]);
});
