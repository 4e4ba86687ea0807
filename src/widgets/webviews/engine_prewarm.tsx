import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/** Delay between the app's start and the engine's, so that starting the engine doesn't slow the app down. */
const prewarmDelayMs = 1500;

/** Starts the browser engine in the background, so that the first tab opens faster. */
export const EnginePrewarm = observer(() => {
  const isPrewarmAllowed = the("SettingsProvider").browserEnginePrewarmRemoteConfigAllowed;
  useEffect(() => {
    if (!isPrewarmAllowed) return;
    // Ignores errors, as the browser itself shows them when it opens.
    const prewarmTimer = window.setTimeout(
      () =>
        platform()
          .webViews.prewarm()
          .catch(() => undefined),
      prewarmDelayMs,
    );
    return () => window.clearTimeout(prewarmTimer);
  }, [isPrewarmAllowed]);
  return null;
});
