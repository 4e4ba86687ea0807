import { mdiTab } from "@mdi/js";
import Button from "@mui/material/Button";
import { useEffect, useState } from "react";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { usePageHandle } from "./page_handle.ts";

interface Props {
  icon?: string | null;
  title: string;
  paragraphs: readonly string[];
  /** Seconds until the user can press the close button. "Back" and Escape close the dialog at once. */
  closeButtonLockSeconds?: number;
  /** Whether a tap outside closes the dialog, too. */
  closesOnOutsideTap?: boolean;
  /** Text of the close button. */
  closeLabel?: string;
}

/** Counts down from this number of seconds and returns the seconds left. */
export function useCountdown(startSeconds: number): number {
  const [secondsLeft, setSecondsLeft] = useState(startSeconds);
  useEffect(() => {
    if (secondsLeft <= 0) return;
    const timer = window.setTimeout(() => setSecondsLeft(secondsLeft - 1), 1000);
    return () => window.clearTimeout(timer);
  }, [secondsLeft]);
  return secondsLeft;
}

const maxPreviewCharacters = 280;

/**
 * Returns the first paragraphs, with at most `maxPreviewCharacters` characters together. The first paragraph is always
 * included.
 */
function takeFirstParagraphs(paragraphs: readonly string[]): readonly string[] {
  let totalCharacters = 0;
  let endIndex = paragraphs.findIndex((text) => {
    totalCharacters += text.length;
    return totalCharacters > maxPreviewCharacters;
  });
  if (endIndex < 0) return paragraphs;
  // Hides a heading at the end, so that it stays with the paragraph below it.
  while (paragraphs[endIndex - 1]?.endsWith(":")) endIndex--;
  return paragraphs.slice(0, Math.max(1, endIndex));
}

/** Dialog that explains something to the user. A long text is shortened, with a "More" button for the rest. */
export function ExplanationDialog(props: Props) {
  const {
    icon = mdiTab,
    title,
    paragraphs,
    closeButtonLockSeconds = 0,
    closesOnOutsideTap = false,
    closeLabel = "Close",
  } = props;
  const { close } = usePageHandle();
  const secondsLeft = useCountdown(closeButtonLockSeconds);
  const [isExpanded, setIsExpanded] = useState(false);
  const visibleParagraphs = isExpanded ? paragraphs : takeFirstParagraphs(paragraphs);
  return (
    <KuvoDialog
      badge={icon === null ? undefined : { icon }}
      title={title}
      closesOnOutsideTap={closesOnOutsideTap}
      onClose={() => close()}
      actions={
        <>
          {visibleParagraphs.length < paragraphs.length && <Button onClick={() => setIsExpanded(true)}>More</Button>}
          <Button disabled={secondsLeft > 0} onClick={() => close()}>
            {secondsLeft > 0 ? `${closeLabel} (${secondsLeft})` : closeLabel}
          </Button>
        </>
      }
    >
      <div style={{ maxHeight: "60vh", overflowY: "auto", display: "grid", gap: 12 }}>
        {visibleParagraphs.map((paragraph) => (
          <p key={paragraph}>{paragraph}</p>
        ))}
      </div>
    </KuvoDialog>
  );
}
