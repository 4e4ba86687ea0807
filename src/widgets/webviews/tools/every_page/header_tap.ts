import { the } from "../../../../config/registry.ts";
import { platform } from "../../../../platform/platform.ts";
import type { PageBridge } from "../../handlers/page_bridge.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/** Leaves full screen after a double tap on the game's header. */
export const exitFullScreenOnDoubleTapModule = defineScriptModule({
  uniqueScriptName: "headerTap",
  getArgumentsIfEnabled() {
    const isDoubleTapEnabled = the("SettingsProvider").fullScreenHeaderDoubleTap;
    return isDoubleTapEnabled && the("WebViewProvider").currentUiMode === "fullScreen"
      ? [platform().config.bridge.object]
      : null;
  },
  pageScript: (signal, bridgeName: string) => {
    const exitFullScreen = ({ target }: Event) => {
      if (!(target as Element).closest("#topHeaderBanner > div.header-wrapper-top")) return;
      void (Reflect.get(window, bridgeName) as PageBridge).callHandler("zendraKuvoExitFullScreen", "exit");
    };
    document.addEventListener("dblclick", exitFullScreen, { signal });
  },
});
