/*
 * Reads the theme attribute of three paths from one settings store and one widget store. Their
 * contents build up, so later expectations rely on what earlier steps saved.
 */
import { expect, onTestFinished, test } from "vitest";
import { getThemeAttribute } from "./page_theme.ts";
import { getHomeWidgetStore } from "./services/widgets.ts";
import { createTestPlatform } from "./testing.ts";

test("returns the stored theme, or null if the theme follows the device or is unknown", async () => {
  const { settings, context, end } = await createTestPlatform();
  onTestFinished(end);
  const widgets = getHomeWidgetStore(context);
  const readThemes = () =>
    Promise.all(["/", "/widgets", "/trust"].map((path) => getThemeAttribute(path, settings, widgets)));
  expect(await readThemes()).toEqual([null, null, null]);
  await settings.put("kuvo_theme", "dark");
  await widgets.saveValues({ darkMode: true });
  expect(await readThemes()).toEqual(['data-theme="dark"', 'class="dark"', null]);
  // Matches no known theme name, so the result is null and the text never reaches the HTML.
  await settings.put("kuvo_theme", '"><script>');
  expect(await readThemes()).toEqual([null, 'class="dark"', null]);
  await settings.putAll([
    ["kuvo_theme", "dark"],
    ["zendraVesk_syncDeviceTheme", true],
  ]);
  // The sync flag overrides the stored "dark", while "/widgets" depends on darkMode alone.
  expect(await readThemes()).toEqual([null, 'class="dark"', null]);
});
