import { mdiTab } from "@mdi/js";
import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { useOpenPage } from "./open_page.ts";

interface Props {
  icon?: string | null;
  title: string;
  paragraphs: readonly string[];
  /** Seconds until the user can close the dialog. */
  lockedSeconds?: number;
  /** Whether a tap outside closes the dialog, too. */
  dismissible?: boolean;
  /** Text of the close button. */
  closeLabel?: string;
}

/** Counts down from this number of seconds and returns the seconds left. */
export function useCountdown(from: number): number {
  const [secondsLeft, setSecondsLeft] = useState(from);
  useEffect(() => {
    if (secondsLeft <= 0) return;
    const timer = window.setTimeout(() => setSecondsLeft(secondsLeft - 1), 1000);
    return () => window.clearTimeout(timer);
  }, [secondsLeft]);
  return secondsLeft;
}

const maxFirstLetters = 280;

/**
 * Returns the first paragraphs, with at most `maxFirstLetters` characters together. The first paragraph is always
 * included.
 */
function takeFirstParagraphs(paragraphs: readonly string[]): readonly string[] {
  let length = 0;
  let end = paragraphs.findIndex((text) => {
    length += text.length;
    return length > maxFirstLetters;
  });
  if (end < 0) return paragraphs;
  // A heading isn't cut off from the paragraph below it.
  while (paragraphs[end - 1]?.endsWith(":")) end--;
  return paragraphs.slice(0, Math.max(1, end));
}

/** Dialog that explains something to the user. A long text is shortened, with a "More" button for the rest. */
export function ExplanationDialog(props: Props) {
  const { icon = mdiTab, title, paragraphs, lockedSeconds = 0, dismissible = false, closeLabel = "Close" } = props;
  const { close } = useOpenPage();
  const secondsLeft = useCountdown(lockedSeconds);
  const [isWhole, setWhole] = useState(false);
  const shown = isWhole ? paragraphs : takeFirstParagraphs(paragraphs);
  return (
    <KuvoDialog
      badge={icon === null ? undefined : { path: icon }}
      title={title}
      dismissible={dismissible}
      onClose={() => close()}
      actions={
        <>
          {shown.length < paragraphs.length && <Button onClick={() => setWhole(true)}>More</Button>}
          <Button disabled={secondsLeft > 0} onClick={() => close()}>
            {secondsLeft > 0 ? `${closeLabel} (${secondsLeft})` : closeLabel}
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
