import { mdiClose, mdiFormatSize } from "@mdi/js";
import Slider from "@mui/material/Slider";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { usePageHandle } from "../common/page_handle.ts";

const [minZoom, maxZoom, zoomStep] = [50, 200, 5];

/** Changes the text size of all web pages, while they stay visible. */
const BrowserTextLivePanel = observer(() => {
  const { close } = usePageHandle();
  const settings = the("SettingsProvider");
  const zoom = settings.androidBrowserTextZoom;
  const { webViewSplitActive: isSplitScreen, splitScreenPosition } = the("WebViewProvider");
  const horizontalInset = splitScreenPosition === "left" ? "0 50%" : "50% 0";
  return (
    <section
      aria-label="Browser text size"
      style={{
        position: "fixed",
        insetInline: isSplitScreen ? horizontalInset : 0,
        bottom: 0,
        zIndex: 1200,
        maxWidth: 640,
        margin: "10px auto",
        width: `calc(${isSplitScreen ? 50 : 100}% - 20px)`,
        boxSizing: "border-box",
        padding: "4px 4px 8px 12px",
        border: "1px solid #ef6c00",
        borderRadius: 12,
        background: "var(--canvas)",
        boxShadow: "var(--mui-boxShadow-float)",
      }}
    >
      <div className="k-line">
        <Icon path={mdiFormatSize} />
        <b className="k-grow">Browser text size</b>
        <IconButton icon={mdiClose} label="Close" onTap={() => close()} />
      </div>
      <div className="k-line" style={{ gap: 16, paddingRight: 8 }}>
        <span>Zoom</span>
        <Slider
          value={Math.min(Math.max(zoom, minZoom), maxZoom)}
          min={minZoom}
          max={maxZoom}
          step={zoomStep}
          aria-label="Zoom"
          sx={{ color: "#ef6c00" }}
          onChange={(_, value) => settings.changeAndroidBrowserTextZoom(value as number)}
        />
        <span className="k-t12" style={{ minWidth: 36, textAlign: "right" }}>
          {Math.round(zoom)}%
        </span>
      </div>
    </section>
  );
});
export default BrowserTextLivePanel;
