/*
 * Builds the Material UI theme from `tokens.json` and extends the library's types with the
 * additional colour schemes and token groups.
 */
import { createTheme, type ThemeOptions } from "@mui/material/styles";
import tokens from "./tokens.json";

declare module "@mui/material/styles" {
  interface CssThemeVariables {
    enabled: true;
  }
  interface ColorSchemeOverrides {
    extraDark: true;
    extraDarkPlain: true;
  }
  interface Palette {
    role: typeof tokens.colorSchemes.light.palette.role;
    tone: typeof tokens.colorSchemes.light.palette.tone;
  }
  interface ThemeVars {
    fill: typeof tokens.fill;
    lift: typeof tokens.lift;
  }
}

// Material UI completes only its own light and dark palettes.
const { light, dark, ...own } = tokens.colorSchemes;
/**
 * `createTheme` derives the missing colours of each additional palette, and only the completed
 * palette is kept under the scheme's name.
 */
const whole = Object.entries(own).map(([name, { palette }]) => [
  name,
  { palette: createTheme({ palette } as ThemeOptions).palette },
]);

export const theme = createTheme({
  ...tokens,
  colorSchemes: { light, dark, ...Object.fromEntries(whole) },
} as ThemeOptions);
