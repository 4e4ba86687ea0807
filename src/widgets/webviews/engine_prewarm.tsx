import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";

/** Nobody opens a page sooner, and the app's own start goes first. */
const afterMs = 1500;

/** Starts the browser engine behind the app, so that the first tab needn't wait for it. */
export const EnginePrewarm = observer(() => {
  const allowed = the("SettingsProvider").browserEnginePrewarmRemoteConfigAllowed;
  useEffect(() => {
    if (!allowed) return;
    // Without any engine the browser itself says what is missing.
    const timer = window.setTimeout(
      () =>
        platform()
          .webViews.prewarm()
          .catch(() => undefined),
      afterMs,
    );
    return () => window.clearTimeout(timer);
  }, [allowed]);
  return null;
});
