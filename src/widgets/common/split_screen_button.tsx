import { mdiViewSplitVertical } from "@mdi/js";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { IconButton } from "./icon_button.tsx";

/** Returns whether the window is wide enough for the app and the browser side by side. */
export const useCanSplitScreen = () => useMediaQuery("(min-width: 800px)", { noSsr: true });

/** Toggles split screen, which shows the browser beside the app. */
export const SplitScreenButton = observer(() => {
  const browser = find("WebViewProvider");
  const canSplit = useCanSplitScreen();
  if (!browser || !canSplit) return null;
  const { webViewSplitActive, splitScreenSide } = browser;
  return (
    <IconButton
      icon={mdiViewSplitVertical}
      label="Split screen"
      captionIfRoom
      isPressed={webViewSplitActive}
      onTap={() => browser.setSplitScreenPosition(webViewSplitActive ? "off" : splitScreenSide)}
    />
  );
});
