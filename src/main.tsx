import "@fontsource-variable/sofia-sans/wght.css";
import "@fontsource-variable/sofia-sans/wght-italic.css";
import "./widgets/common/kuvo.css";
import { createRoot } from "react-dom/client";
import { provide, register } from "./config/registry.ts";
import { MyApp } from "./my_app.tsx";
import { createBrowserHand } from "./platform/browser_hand.ts";
import { PageLink } from "./platform/page_link.ts";
import { setPlatform } from "./platform/platform.ts";
import { AudioController } from "./providers/audio_controller.ts";
import { Navigation } from "./providers/navigation.ts";
import { PeriodicExecutionController } from "./providers/periodic_execution_controller.ts";
import { SettingsProvider } from "./providers/settings_provider.ts";
import { ThemeProvider } from "./providers/theme_provider.ts";
import { startUp } from "./start_up.ts";
import { errorText, log } from "./utils/log.ts";
import { startTicking } from "./utils/ticking.ts";
import { setToaster } from "./utils/toasts.ts";
import { findToken, tabId } from "./way_in.ts";
import { LinkNotice } from "./widgets/common/link_notice.tsx";
import { drawToast } from "./widgets/common/toasts.tsx";

async function main() {
  const root = createRoot(document.getElementById("app")!);
  const token = await findToken();
  const link = new PageLink({
    url: `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/link`,
    token: token ?? "",
    tab: tabId(),
    hand: createBrowserHand(),
  });
  root.render(<LinkNotice link={link} />);
  document.addEventListener("visibilitychange", () => document.visibilityState === "visible" && link.hurry());
  window.addEventListener("online", () => link.hurry());

  setPlatform(await link.connect());
  startTicking();
  setToaster(drawToast);

  provide("Navigation", () => new Navigation());
  provide("ThemeProvider", () => new ThemeProvider());
  provide("SettingsProvider", () => new SettingsProvider());
  await startUp({
    registerControllers() {
      register("AudioController", new AudioController());
      register("PeriodicExecutionController", new PeriodicExecutionController());
    },
  });
  root.render(
    <>
      <MyApp />
      <LinkNotice link={link} />
    </>,
  );
}

main().catch((error) => log(`start: ${errorText(error)}`));
