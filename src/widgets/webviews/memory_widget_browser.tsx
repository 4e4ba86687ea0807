import { mdiMemory } from "@mdi/js";
import CircularProgress from "@mui/material/CircularProgress";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { MemoryInfo } from "../../services/memory_info.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { getAppMemoryTotalAndKindTexts } from "./memory_use.ts";

const refreshSeconds = 10;

/** Shows how much memory the app uses. Updated only while the browser is visible. */
export function MemoryWidgetBrowser() {
  const [memoryTexts, setMemoryTexts] = useState<ReturnType<typeof getAppMemoryTotalAndKindTexts> | null>(null);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    let isMounted = true;
    const updateMemoryTexts = async () => {
      if (!the("WebViewProvider").browserShowInForeground) return;
      const app = await MemoryInfo.getMemoryInfoDetailed();
      const device = await MemoryInfo.getDeviceMemoryInfo();
      if (!isMounted) return;
      if (app && device) setMemoryTexts(getAppMemoryTotalAndKindTexts(app, device));
      setFailed(!app || !device);
    };
    unawaited(updateMemoryTexts, "memory");
    const stopTicker = taskTicker.runEverySeconds(refreshSeconds, updateMemoryTexts);
    return () => {
      isMounted = false;
      stopTicker();
    };
  }, []);

  if (failed) return <span className="k-t12 k-red">MemErr</span>;
  if (!memoryTexts) return <CircularProgress size={16} thickness={5} color="inherit" aria-label="Reading the memory" />;
  return (
    <span className="k-t12" style={{ minWidth: 0, fontWeight: 400, lineHeight: 1.2 }}>
      <span className="k-line" style={{ gap: 4 }}>
        <Icon path={mdiMemory} size="s" />
        <span className="k-cut">{memoryTexts.used}</span>
      </span>
      <small style={{ display: "flex", flexWrap: "wrap", columnGap: 4, marginTop: 2, fontSize: "0.625rem" }}>
        {memoryTexts.kinds.map((kind) => (
          <span key={kind}>{kind}</span>
        ))}
      </small>
    </span>
  );
}
