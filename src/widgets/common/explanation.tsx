import { mdiTab } from "@mdi/js";
import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { useOpenPage } from "./open_page.ts";

interface Props {
  icon?: string | null;
  title: string;
  paragraphs: readonly string[];
  /** So long the player can't close it. */
  seconds?: number;
  /** A tap beside it closes it too. */
  dismissible?: boolean;
  /** What the closing button says. */
  closes?: string;
}

/** Seconds that are left until 0. */
export function useCountdown(from: number): number {
  const [left, setLeft] = useState(from);
  useEffect(() => {
    if (left <= 0) return;
    const timer = window.setTimeout(() => setLeft(left - 1), 1000);
    return () => window.clearTimeout(timer);
  }, [left]);
  return left;
}

const mostAtOnce = 280;

/** As many paragraphs as can be taken in at once, at least the first. */
function firstOf(paragraphs: readonly string[]): readonly string[] {
  let length = 0;
  let end = paragraphs.findIndex((text) => {
    length += text.length;
    return length > mostAtOnce;
  });
  if (end < 0) return paragraphs;
  // A heading stays with what it stands over.
  while (paragraphs[end - 1]?.endsWith(":")) end--;
  return paragraphs.slice(0, Math.max(1, end));
}

/** Explains something: as much as can be taken in at once, and more on demand. */
export function Explanation(props: Props) {
  const { icon = mdiTab, title, paragraphs, seconds = 0, dismissible = false, closes = "Close" } = props;
  const { close } = useOpenPage();
  const left = useCountdown(seconds);
  const [whole, setWhole] = useState(false);
  const shown = whole ? paragraphs : firstOf(paragraphs);
  return (
    <KuvoDialog
      badge={icon === null ? undefined : { path: icon }}
      title={title}
      dismissible={dismissible}
      onClose={() => close()}
      actions={
        <>
          {shown.length < paragraphs.length && <Button onClick={() => setWhole(true)}>More</Button>}
          <Button disabled={left > 0} onClick={() => close()}>
            {left > 0 ? `${closes} (${left})` : closes}
          </Button>
        </>
      }
    >
      <div style={{ maxHeight: "60vh", overflowY: "auto", display: "grid", gap: 12 }}>
        {shown.map((paragraph) => (
          <p key={paragraph}>{paragraph}</p>
        ))}
      </div>
    </KuvoDialog>
  );
}
