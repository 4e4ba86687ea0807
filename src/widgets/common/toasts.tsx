import { type CSSProperties, isValidElement, useEffect } from "react";
import { Toaster, toast } from "sonner";
import { cssColor } from "../../utils/stored_color.ts";
import { type ToastRequest, toastColors } from "../../utils/toasts.ts";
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
          {title && <b>{title}</b>}
          {text}
          {action && (
            <button type="button" className="k-tap k-toast-action" onClick={action.run}>
              {action.text}
            </button>
          )}
        </div>
      ),
    { duration: Number.POSITIVE_INFINITY, position: position === "top" ? "top-center" : "bottom-center" },
  );
  if (seconds !== null) closeLater(id, (seconds ?? 3) * 1000);
  return () => void toast.dismiss(id);
}

export const dismissToasts = () => void toast.dismiss();

/** Where the toasts appear: bottom centre, above the bars. */
export default function Toasts() {
  useEffect(() => tellMounted(), []);
  return (
    <Toaster
      position="bottom-center"
      offset={{ bottom: 58 }}
      mobileOffset={{ bottom: 58, left: 8, right: 8 }}
      visibleToasts={5}
      expand
      gap={8}
      style={{ "--width": "min(440px, calc(100vw - 16px))" } as CSSProperties}
    />
  );
}
