import { mdiAlert, mdiLanDisconnect } from "@mdi/js";
import Button from "@mui/material/Button";
import { type ReactNode, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "./icon.tsx";

/** First load of a whole page. Later refreshes never clear the page. */
export function Loading({ text = "Loading..." }: { text?: string }) {
  return (
    <section className="k-none" role="status">
      <span className="k-fill thin k-run" style={{ width: 120, ["--c" as string]: "var(--mui-palette-primary-main)" }}>
        <i />
      </span>
      <p className="k-quiet">{text}</p>
    </section>
  );
}

/** In place of a page whose own file is still on its way: on a slow line the first tap on something needs its sign, too. */
export function PageComes() {
  return (
    <div className="k-page k-late">
      <Loading />
    </div>
  );
}

/** Grey bars where a card's content will stand. */
export function Ghost({ rows = 3 }: { rows?: number }) {
  return (
    <div role="status" aria-label="Loading">
      {Array.from({ length: rows }, (_, row) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows are alike and never move
        <i key={row} className="k-ghost" />
      ))}
    </div>
  );
}

/** One line under the bar: how old the figures on the page are, and why. */
export function Stale({ text, children }: { text: ReactNode; children?: ReactNode }) {
  return (
    <p className="k-stale" role="status">
      <Icon path={mdiLanDisconnect} size="s" className="k-orange" />
      {text}
      {children}
    </p>
  );
}

/** Nothing there yet: an icon, the sentence, the one button that helps. */
export function Empty({ icon, text, children }: { icon: string; text: string; children?: ReactNode }) {
  return (
    <section className="k-none">
      <Icon path={icon} size="xl" />
      <p>{text}</p>
      {children}
    </section>
  );
}

/** A page that couldn't load: what went wrong in red, then in the game's own words; the one way out is outlined. */
export function Problem({ title = "OOPS!", text, icon = mdiLanDisconnect, children }: ProblemProps) {
  return (
    <section className="k-none" role="alert">
      <Icon path={icon} size="xl" />
      {title && <b className="k-failed">{title}</b>}
      {text && <p>{text}</p>}
      {children}
    </section>
  );
}

interface ProblemProps {
  title?: string;
  text?: string;
  icon?: string;
  children?: ReactNode;
}

/** The same inside a card: one orange line. */
export function CardProblem({ text }: { text: string }) {
  return (
    <p className="k-orange k-line" role="alert">
      <Icon path={mdiAlert} />
      {text}
    </p>
  );
}

interface TryAgainProps {
  run(): Promise<unknown>;
  /** For the log. */
  what: string;
  variant?: "outlined" | "text";
}

/** The way out of a problem. It answers the tap at once, however long the game takes. */
export function TryAgain({ run, what, variant = "outlined" }: TryAgainProps) {
  const [isBusy, setIsBusy] = useState(false);
  const again = async () => {
    setIsBusy(true);
    await run().finally(() => setIsBusy(false));
  };
  return (
    <Button variant={variant} disabled={isBusy} onClick={() => unawaited(again, what)}>
      {isBusy ? "Loading..." : "Try again"}
    </Button>
  );
}
