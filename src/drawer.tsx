import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "./config/registry.ts";
import { unawaited } from "./utils/unawaited.ts";
import { PageFrame } from "./widgets/common/page_frame.tsx";

/** The app's shell. */
export const DrawerPage = observer(() => {
  const settings = the("SettingsProvider");
  const [ready, setReady] = useState(false);
  useEffect(() => {
    unawaited(
      settings.loadPreferences().then(() => setReady(true)),
      "settings",
    );
  }, [settings]);
  if (!ready) return null;
  return <PageFrame title="Zendra Kuvo">{null}</PageFrame>;
});
