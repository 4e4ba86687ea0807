import { mdiWeb } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { find } from "../../config/registry.ts";
import { IconButton } from "./icon_button.tsx";
import { StatusColorCounter } from "./status_color_counter.tsx";

/**
 * App bar button that shows the in-app browser as the user left it. Hidden in split screen, where the browser is
 * visible already.
 */
export const KuvoBrowserIcon = observer(() => {
  const browser = find("WebViewProvider");
  if (!browser || browser.webViewSplitActive) return null;
  return (
    <span className="k-counted">
      <IconButton
        icon={mdiWeb}
        label="Browser"
        captionIfRoom
        onTap={() => browser.kuvoIconActivation(true, true)}
        onLongPress={() => browser.kuvoIconActivation(true, false)}
      />
      <StatusColorCounter />
    </span>
  );
});
