/*
 * Lets the user open a widget in a popup here or carry it to another device by QR code or copied
 * address. When the dialog mounts, it asks the host computer for a sign-in URL, and the address of
 * the widget is built from that URL and the chosen size. Opening the popup needs only the path, so
 * it works even if that request fails. The QR code, the hints and the copy button all depend on
 * the state of the request.
 */
import Button from "@mui/material/Button";
import ToggleButton from "@mui/material/ToggleButton";
import ToggleButtonGroup from "@mui/material/ToggleButtonGroup";
import { useEffect, useState } from "react";
import { encode } from "uqr";
import type { WidgetName } from "../../platform/home_widgets.ts";
import { platform } from "../../platform/platform.ts";
import { copyText } from "../../services/copy_text.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

/**
 * Popup heights in pixels. The keys also define the allowed paths, so a new widget page needs an
 * entry here before it can be opened.
 */
const widgetWindowHeights = { "/widgets": 360, "/widgets/short": 130, "/widgets/war": 100 };
type WidgetUrlPath = keyof typeof widgetWindowHeights;

/** Opens a widget in a small popup window. The app's window gets a name, so that taps in the widget open it again. */
function openWidgetWindow(path: WidgetUrlPath) {
  window.name = "zendra-kuvo";
  // The path is also the window's name, so opening the same widget again reuses its popup instead
  // of adding a second one.
  window.open(path, path, `popup,width=412,height=${widgetWindowHeights[path]}`);
}

const addressCopiedToast = {
  text: "Copied. The address works once, within ten minutes.",
  color: toastPalette.green,
  seconds: 5,
};

function QrCode({ text }: { text: string }) {
  const { data, size } = encode(text, { border: 2 });
  // Each dark square becomes a closed outline of one unit, e.g. "M3 2h1v1h-1z" for column 3 in row
  // 2. Joined, they form a single path.
  const darkSquares = data.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : "")));
  return (
    <svg viewBox={`0 0 ${size} ${size}`} role="img" aria-label="QR code" style={{ width: 200, background: "#fff" }}>
      <path d={darkSquares.join("")} fill="#000" shapeRendering="crispEdges" />
    </svg>
  );
}

/** Opens a widget on this device, or shows a QR code and a link for another device. */
export default function PlaceWidgetDialog({ widget }: { widget: WidgetName }) {
  const { close } = usePageHandle();
  const isWarWidget = widget === "HomeWidgetRankedWar";
  const [path, setPath] = useState<WidgetUrlPath>(isWarWidget ? "/widgets/war" : "/widgets");
  // Undefined while the request runs, null after it failed. The error text checks for null
  // exactly, so it doesn't flash during loading.
  const [signInUrl, setSignInUrl] = useState<URL | null>();
  useEffect(() => {
    // An address that can't be parsed makes `new URL` throw inside the async function, so it ends
    // in the same `catch` as a failed request.
    const loadSignInUrl = async () => setSignInUrl(new URL(await platform().hostComputer.createSignInUrl()));
    loadSignInUrl().catch(() => setSignInUrl(null));
  }, []);
  // Keeps only the origin and the hash of the sign-in URL and puts the widget's path between them.
  // Changing the size therefore needs no new request. Undefined and null pass through.
  const widgetUrl = signInUrl && `${signInUrl.origin}${path}${signInUrl.hash}`;
  // On a phone, "localhost" would mean the phone itself. A true value also implies that
  // `widgetUrl` is a string, which the QR code relies on.
  const isReachableByPhone = signInUrl && signInUrl.hostname !== "localhost";
  const openWidget = () => {
    // Has to run directly in the click handler, because browsers may block popups that are opened
    // later.
    openWidgetWindow(path);
    close();
  };
  return (
    <KuvoDialog
      title={isWarWidget ? "Ranked war widget" : "Status widget"}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Close</Button>
          <Button variant="contained" onClick={openWidget}>
            Open here
          </Button>
        </>
      }
    >
      <div style={{ display: "grid", gap: 12, justifyItems: "center" }}>
        {!isWarWidget && (
          <ToggleButtonGroup
            exclusive
            aria-label="Size"
            value={path}
            onChange={(_, chosen) => chosen && setPath(chosen)}
          >
            <ToggleButton value="/widgets">Tall</ToggleButton>
            <ToggleButton value="/widgets/short">Short</ToggleButton>
          </ToggleButtonGroup>
        )}
        <p>The widget is a small web page. Leave it open beside your work, or add it to a phone's home screen.</p>
        {isReachableByPhone && <QrCode text={widgetUrl!} />}
        {isReachableByPhone && (
          <p className="k-quiet">
            Scan this with your phone and choose "Add to home screen" in its browser's menu. The code works once, within
            ten minutes, and also lets that phone into your app.
          </p>
        )}
        {signInUrl && !isReachableByPhone && (
          <p className="k-quiet">
            For a widget on your phone, stop Zendra Kuvo and run{" "}
            <code style={{ whiteSpace: "nowrap" }}>npm start -- --listen 0.0.0.0</code>. A code to scan will then appear
            here.
          </p>
        )}
        {widgetUrl && (
          <Button
            variant="outlined"
            onClick={() => unawaited(copyText(widgetUrl, addressCopiedToast), "widget's address")}
          >
            Copy address
          </Button>
        )}
        {signInUrl === null && <p role="status">Your computer can't be reached.</p>}
      </div>
    </KuvoDialog>
  );
}
