import { observer } from "mobx-react-lite";
import { type CSSProperties, isValidElement, useEffect } from "react";
import { Toaster, toast } from "sonner";
import { find } from "../../config/registry.ts";
import { cssColor } from "../../utils/stored_color.ts";
import { type ToastRequest, toastColors } from "../../utils/toasts.ts";
import { browserBarsBelow } from "../webviews/screen/sizes.ts";
import { Guard } from "./guard.tsx";

let tellMounted: () => void;
/** A toast that comes before their place is on screen would be lost. */
export const toastsMounted = new Promise<void>((mounted) => {
  tellMounted = mounted;
});

/**
 * Sonner's own clock stands still for all toasts once one has gone from under the finger. What comes up while the page
 * is hidden waits for the player.
 */
function closeLater(id: string | number, ms: number) {
  setTimeout(() => {
    if (document.hidden) document.addEventListener("visibilitychange", () => closeLater(id, ms), { once: true });
    else toast.dismiss(id);
  }, ms);
}

/** Draws what `showToast` asks for. */
export function drawToast(request: ToastRequest): () => void {
  const {
    text,
    title,
    color,
    borderColor,
    seconds,
    content,
    position,
    action,
    textColor,
    closesOnTap = true,
    ofBrowser = false,
  } = request;
  const id = toast.custom(
    (own) =>
      isValidElement(content) ? (
        <Guard name="toast" fallback={() => <div className="k-toast">{text}</div>}>
          {content}
        </Guard>
      ) : (
        // biome-ignore lint/a11y/useKeyWithClickEvents: sonner closes toasts by keyboard itself
        <div
          className="k-toast"
          role="status"
          style={
            {
              "--c": cssColor(color ?? toastColors.grey),
              color: textColor === undefined ? undefined : cssColor(textColor),
              border: borderColor === undefined ? undefined : `2px solid ${cssColor(borderColor)}`,
            } as CSSProperties
          }
          onClick={() => closesOnTap && toast.dismiss(own)}
        >
          <p>
            {title && <b>{title}</b>}
            {text}
          </p>
          {action && (
            <button type="button" className="k-tap k-toast-action" onClick={action.run}>
              {action.text}
            </button>
          )}
        </div>
      ),
    {
      duration: Number.POSITIVE_INFINITY,
      position: position === "top" ? "top-center" : "bottom-center",
      className: ofBrowser ? "k-of-browser" : "k-of-app",
    },
  );
  if (seconds !== null) closeLater(id, (seconds ?? 3) * 1000);
  return () => void toast.dismiss(id);
}

export const dismissToasts = () => void toast.dismiss();

/** The bars of the app's own pages. */
const appBarsBelow = 50;

/** Where the toasts appear: above the bars, in the middle of what they speak of. */
const Toasts = observer(() => {
  useEffect(() => tellMounted(), []);
  const browser = find("WebViewProvider");
  const split = browser?.webViewSplitActive ?? false;
  const bottom = Math.max(appBarsBelow, browserBarsBelow()) + 8;
  const style = {
    "--width": `min(440px, calc(${split ? 50 : 100}vw - 16px))`,
    "--app-side": !split ? "0px" : browser?.splitScreenPosition === "left" ? "25vw" : "-25vw",
  } as CSSProperties;
  return (
    <Toaster
      position="bottom-center"
      offset={{ bottom }}
      mobileOffset={{ bottom, left: 8, right: 8 }}
      visibleToasts={5}
      expand
      gap={8}
      style={style}
    />
  );
});
export default Toasts;
