import Button from "@mui/material/Button";
import { useState } from "react";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";

const helpSections = [
  [
    "Importance vs. value",
    "Each slider sets two things at once. Its side says what you want: low values to the left, such as a short time in hospital, high values to the right, such as high stats. The distance from the centre says how much that weighs against the others.",
  ],
  [
    "Combine factors!",
    "With one slider the smart score is an ordinary sort. It pays off when you combine: low level together with low hospital time finds weak targets who are about to leave hospital.",
  ],
  [
    "Relative vs. absolute",
    "Stats are relative to your current list: low means its weakest member, high its strongest. Level and hospital are absolute: low always means level 1 or 0 minutes, high level 100 or 100 hours. Targets who aren't in hospital get no points for it.",
  ],
] as const;

const technicalDetailSections = [
  [
    "Dynamic relative scoring",
    "Stats are compared by their order of magnitude, so that targets compare well however far apart they are.",
  ],
  ["Normalization", "Each value goes onto a scale of powers of ten, between the lowest and the highest of your list."],
  ["Dampening", "The scale compresses extreme values, so that one outlier doesn't squeeze the others together."],
  ["Stabilization", "The scale has a minimum length, so that small differences stay small in the score."],
  [
    "Final score calculation",
    "Each factor gives 0 to 100, times its weight. Positive weights favour the high end, negative ones the low end. The score is the sum of all active factors.",
  ],
] as const;

export function ScoreHelpDialog({ onClose }: { onClose(): void }) {
  const [areDetailsShown, setAreDetailsShown] = useState(false);
  return (
    <KuvoDialog
      title="How Smart Score works"
      onClose={onClose}
      actions={
        <>
          {!areDetailsShown && <Button onClick={() => setAreDetailsShown(true)}>More</Button>}
          <Button onClick={onClose}>Got it</Button>
        </>
      }
    >
      <div className="w-help">
        {helpSections.map(renderHelpSection)}
        {areDetailsShown && (
          <>
            <hr />
            <h3>Technical details</h3>
            {technicalDetailSections.map(renderHelpSection)}
          </>
        )}
      </div>
    </KuvoDialog>
  );
}

const renderHelpSection = ([title, text]: readonly [string, string]) => (
  <section key={title}>
    <b>{title}</b>
    <p>{text}</p>
  </section>
);
