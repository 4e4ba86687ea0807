import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/** The delay after the app's start, so that the engine's start doesn't slow that down. */
const prewarmDelayMs = 1500;

/** Starts the browser engine in the background, so that the first tab opens faster. */
export const EnginePrewarm = observer(() => {
  const allowed = the("SettingsProvider").browserEnginePrewarmRemoteConfigAllowed;
  useEffect(() => {
    if (!allowed) return;
    // Ignores errors, as the browser itself shows them when it opens.
    const timer = window.setTimeout(
      () =>
        platform()
          .webViews.prewarm()
          .catch(() => undefined),
      prewarmDelayMs,
    );
    return () => window.clearTimeout(timer);
  }, [allowed]);
  return null;
});
