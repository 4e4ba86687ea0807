import { createTheme, type ThemeOptions } from "@mui/material/styles";
import tokens from "../../config/tokens.json";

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
const whole = Object.entries(own).map(([name, { palette }]) => [
  name,
  { palette: createTheme({ palette } as ThemeOptions).palette },
]);

/** Where dialogs open. They hide all else in it from screen readers: what is said over them stands outside. */
export const dialogPlace = () => document.getElementById("app") ?? document.body;

const dialogs: ThemeOptions = {
  components: {
    MuiModal: {
      defaultProps: { container: dialogPlace },
      // While one closes, taps and "back" are already for what lies below it.
      styleOverrides: {
        root: { variants: [{ props: { open: false }, style: { pointerEvents: "none", "--closes": 1 } }] },
      },
    },
    MuiPopover: { defaultProps: { container: dialogPlace } },
    // Some readers would take a dialog that calls itself modal for all there is.
    MuiDialog: { defaultProps: { "aria-modal": false } },
    MuiDrawer: { defaultProps: { slotProps: { paper: { "aria-modal": false } } } },
  },
};

export const theme = createTheme(
  { ...tokens, colorSchemes: { light, dark, ...Object.fromEntries(whole) } } as ThemeOptions,
  dialogs,
);
