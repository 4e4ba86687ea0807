import { mdiAlert, mdiLanDisconnect } from "@mdi/js";
import Button from "@mui/material/Button";
import { type ReactNode, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "./icon.tsx";

/** Shown while a page loads its data for the first time. Later refreshes keep the old data visible. */
export function LoadingMessage({ text = "Loading..." }: { text?: string }) {
  return (
    <section className="k-none" role="status">
      <span className="k-fill thin k-run" style={{ width: 120, ["--c" as string]: "var(--mui-palette-primary-main)" }}>
        <i />
      </span>
      <p className="k-quiet">{text}</p>
    </section>
  );
}

/** Shown in place of a page whose code is still loading, which can take seconds on a slow connection. */
export function LoadingPage() {
  return (
    <div className="k-page k-late">
      <LoadingMessage />
    </div>
  );
}

/** Grey bars in place of a card's content while it loads. */
export function LoadingSkeleton({ rows = 3 }: { rows?: number }) {
  return (
    <div role="status" aria-label="Loading">
      {Array.from({ length: rows }, (_, row) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows are identical and never change their order
        <i key={row} className="k-ghost" />
      ))}
    </div>
  );
}

/** A line below the app bar that says how old the page's data is, and why. */
export function StaleNotice({ text, children }: { text: ReactNode; children?: ReactNode }) {
  return (
    <p className="k-stale" role="status">
      <Icon path={mdiLanDisconnect} size="s" className="k-orange" />
      {text}
      {children}
    </p>
  );
}

/** Shown when a page has no content yet: an icon, a text, and a button to add something. */
export function EmptyMessage({ icon, text, children }: { icon: string; text: string; children?: ReactNode }) {
  return (
    <section className="k-none">
      <Icon path={icon} size="xl" />
      <p>{text}</p>
      {children}
    </section>
  );
}

/** Shown in place of a page that couldn't load: an icon, a red title, the reason, and usually a button to try again. */
export function ErrorMessage({ title = "OOPS!", text, icon = mdiLanDisconnect, children }: ErrorMessageProps) {
  return (
    <section className="k-none" role="alert">
      <Icon path={icon} size="xl" />
      {title && <b className="k-failed">{title}</b>}
      {text && <p>{text}</p>}
      {children}
    </section>
  );
}

interface ErrorMessageProps {
  title?: string;
  text?: string;
  icon?: string;
  children?: ReactNode;
}

/** An error message inside a card, in one orange line. */
export function CardErrorMessage({ text }: { text: string }) {
  return (
    <p className="k-orange k-line" role="alert">
      <Icon path={mdiAlert} />
      {text}
    </p>
  );
}

interface TryAgainButtonProps {
  sendRequest(): Promise<unknown>;
  /** Name of the request in the log. */
  requestLogName: string;
  variant?: "outlined" | "text";
}

/** Button that repeats a failed request. It shows "Loading..." until the request has ended. */
export function TryAgainButton({ sendRequest, requestLogName, variant = "outlined" }: TryAgainButtonProps) {
  const [isBusy, setIsBusy] = useState(false);
  const tryAgain = async () => {
    setIsBusy(true);
    await sendRequest().finally(() => setIsBusy(false));
  };
  return (
    <Button variant={variant} disabled={isBusy} onClick={() => unawaited(tryAgain, requestLogName)}>
      {isBusy ? "Loading..." : "Try again"}
    </Button>
  );
}
