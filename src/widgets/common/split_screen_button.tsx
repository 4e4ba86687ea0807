import { mdiViewSplitVertical } from "@mdi/js";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { IconButton } from "./icon_button.tsx";

/** There is room for the app and the browser side by side. */
export const useRoomForBoth = () => useMediaQuery("(min-width: 800px)", { noSsr: true });

/** Sets the browser beside the app; pressed, it ends that. */
export const SplitScreenButton = observer(() => {
  const browser = find("WebViewProvider");
  const roomy = useRoomForBoth();
  if (!browser || !roomy) return null;
  const { webViewSplitActive: active, splitScreenSide } = browser;
  return (
    <IconButton
      path={mdiViewSplitVertical}
      label="Split screen"
      word
      pressed={active}
      onTap={() => browser.chooseSplitScreen(active ? "off" : splitScreenSide)}
    />
  );
});
