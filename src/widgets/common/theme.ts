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
    /** Colours by their use, such as `bar` or `button`. */
    role: typeof tokens.colorSchemes.light.palette.role;
    /** Named colours that are readable on the background, for texts, icons and badges. */
    namedColor: typeof tokens.colorSchemes.light.palette.namedColor;
  }
  interface ThemeVars {
    /** Background colours of states and bars, such as `hospital` or `energy`. */
    fill: typeof tokens.fill;
    /** Box shadows of raised elements. */
    boxShadow: typeof tokens.boxShadow;
  }
}

// Completes the colours of the app's own schemes. Material UI does that only for "light" and "dark".
const { light, dark, ...ownSchemes } = tokens.colorSchemes;
const namesAndPalettesOfExtraSchemes = Object.entries(ownSchemes).map(([name, { palette }]) => [
  name,
  { palette: createTheme({ palette } as ThemeOptions).palette },
]);

/**
 * Returns the element in which dialogs are rendered. An open dialog hides everything else in this element from screen
 * readers, so toasts are rendered outside of it.
 */
export const getDialogContainer = () => document.getElementById("app") ?? document.body;

const muiDialogDefaults: ThemeOptions = {
  components: {
    MuiModal: {
      defaultProps: { container: getDialogContainer },
      // Lets taps and "back" reach the content below while a dialog closes.
      styleOverrides: {
        root: { variants: [{ props: { open: false }, style: { pointerEvents: "none", "--closes": 1 } }] },
      },
    },
    MuiPopover: { defaultProps: { container: getDialogContainer } },
    // Marks dialogs as not modal, because some screen readers skip everything outside of a modal dialog, including
    // toasts.
    MuiDialog: { defaultProps: { "aria-modal": false } },
    MuiDrawer: { defaultProps: { slotProps: { paper: { "aria-modal": false } } } },
  },
};

export const theme = createTheme(
  { ...tokens, colorSchemes: { light, dark, ...Object.fromEntries(namesAndPalettesOfExtraSchemes) } } as ThemeOptions,
  muiDialogDefaults,
);
