import { makeAutoObservable, runInAction } from "mobx";
import { platform } from "../platform/platform.ts";
import { prefs } from "../services/prefs.ts";
import { unawaited } from "../utils/unawaited.ts";

export type AppTheme = "light" | "dark" | "extraDark";

export const isAppTheme = (text: string): text is AppTheme =>
  text === "light" || text === "dark" || text === "extraDark";

/** ARGB colours of the themes: light, dark, extra dark, and extra dark without tinted texts and backgrounds. */
const themeColorsByRole = {
  canvasColor: [0xfffafafa, 0xff212121, 0xff000000, 0xff000000],
  secondBackgroundColor: [0xffeeeeee, 0xff424242, 0xff0c0c0c, 0xff000000],
  mainTextColor: [0xff000000, 0xfffafafa, 0xfffafafa, 0xffffffff],
  buttonTextColor: [0xffffffff, 0xffeeeeee, 0xffeeeeee, 0xffffffff],
  selectedColor: [0xffcfd8dc, 0xff546e7a, 0xff37474f, 0xff37474f],
  cardColor: [0xffffffff, 0xff424242, 0xff0e0e0e, 0xff000000],
  cardTintColor: [0xffffffff, 0xff424242, 0xff0e0e0e, 0xff000000],
  statusBarColor: [0xff607d8b, 0xff252525, 0xff0c0c0c, 0xff000000],
} as const;

/**
 * The app's theme. Views use the colours of the style sheet; the colours here are for everything without it, such as
 * web pages.
 */
export class ThemeProvider {
  currentTheme: AppTheme = "light";
  private _useMaterial3 = true;
  private _accesibilityNoTextColors = false;
  /** False until the stored theme has been loaded. */
  isThemeLoaded = false;

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
    unawaited(this._load(), "theme");
  }

  get canvasColor() {
    return this._getThemeColor("canvasColor");
  }
  get secondBackgroundColor() {
    return this._getThemeColor("secondBackgroundColor");
  }
  get mainTextColor() {
    return this._getThemeColor("mainTextColor");
  }
  get buttonTextColor() {
    return this._getThemeColor("buttonTextColor");
  }
  get selectedColor() {
    return this._getThemeColor("selectedColor");
  }
  get cardColor() {
    return this._getThemeColor("cardColor");
  }
  get cardTintColor() {
    return this._getThemeColor("cardTintColor");
  }
  get statusBarColor() {
    return this._getThemeColor("statusBarColor");
  }

  get useMaterial3() {
    return this._useMaterial3;
  }
  set useMaterial3(on: boolean) {
    this._useMaterial3 = on;
    unawaited(prefs.setUseMaterial3(on), "useMaterial3");
  }
  /** Whether texts and backgrounds are plain black and white instead of tinted. */
  get accesibilityNoTextColors() {
    return this._accesibilityNoTextColors;
  }
  set accesibilityNoTextColors(on: boolean) {
    this._accesibilityNoTextColors = on;
    unawaited(prefs.setAccesibilityNoTextColors(on), "accesibilityNoTextColors");
  }

  changeTheme(theme: AppTheme) {
    this.currentTheme = theme;
    unawaited(prefs.setAppTheme(theme), "theme");
    unawaited(prefs.setAccesibilityNoTextColors(this._accesibilityNoTextColors), "accesibilityNoTextColors");
  }

  /** Returns an ARGB colour of the current theme, or 0 (transparent) until the theme is loaded. */
  private _getThemeColor(role: keyof typeof themeColorsByRole): number {
    if (!this.isThemeLoaded) return 0;
    const colorIndex = { light: 0, dark: 1, extraDark: this._accesibilityNoTextColors ? 3 : 2 }[this.currentTheme];
    return themeColorsByRole[role][colorIndex]!;
  }

  private async _load() {
    const storedTheme = await prefs.getAppTheme();
    unawaited(platform().telemetry.setUserProperty("theme", storedTheme), "theme");
    const usesMaterial3 = await prefs.getUseMaterial3();
    const hasNoTextColors = await prefs.getAccesibilityNoTextColors();
    runInAction(() => {
      if (isAppTheme(storedTheme)) this.currentTheme = storedTheme;
      this._useMaterial3 = usesMaterial3;
      this._accesibilityNoTextColors = hasNoTextColors;
      this.isThemeLoaded = true;
    });
  }
}
