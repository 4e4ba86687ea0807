import type { CountComparison, TrainingComparisonWithUser } from "../../providers/strength/training.ts";
import type { StrengthColor } from "../../services/strength_tone.ts";

/** The compared counts, each with its long abbreviation, its one-letter abbreviation and its name. */
const trainingAidCountLabels = [
  ["xanax", "XAN", "X", "Xanax"],
  ["refills", "RFL", "R", "Refills"],
  ["statEnhancers", "ENH", "E", "Enhancers"],
  ["energyDrinks", "CAN", "C", "Cans"],
  ["awardCountComparison", "AWD", "A", "Awards"],
] as const;

/** How likely a player is to train in the Sports Science Lab (SSL), by colour. */
export const sportsLabTrainingProbabilityByTone = { green: "low", orange: "med", red: "high" } as const;

const describeDifference = ({ difference }: CountComparison) =>
  difference === 0 ? "as many as you" : `${Math.abs(difference)} ${difference > 0 ? "more" : "less"} than you`;

/**
 * Compares a player's training with the user's in a row of coloured abbreviations: "XAN RFL ENH CAN AWD [SSL]", or "X R
 * E C [SSL]" in the short form.
 */
export function AbbreviatedTrainingComparison({
  training,
  isShort = false,
}: {
  training: TrainingComparisonWithUser;
  isShort?: boolean;
}) {
  const { sportsLabTrainingProbabilityTone: sslTone } = training;
  return (
    <span className="st-marks">
      <span className="st-uses">
        {trainingAidCountLabels.map(([count, long, letter, name]) => {
          const compared = training[count];
          if (!compared || (isShort && count === "awardCountComparison")) return null;
          const explanation = `${name}: ${describeDifference(compared)}`;
          return (
            <TrainingAbbreviation
              key={count}
              text={isShort ? letter : long}
              tone={compared.tone}
              explanation={explanation}
            />
          );
        })}
      </span>
      {sslTone && (
        <TrainingAbbreviation
          text="[SSL]"
          tone={sslTone}
          explanation={`SSL probability: ${sportsLabTrainingProbabilityByTone[sslTone]}`}
        />
      )}
    </span>
  );
}

/** A coloured abbreviation. `explanation` explains the colour, as a tooltip and for screen readers. */
const TrainingAbbreviation = ({
  text,
  tone,
  explanation,
}: {
  text: string;
  tone: StrengthColor | null;
  explanation: string;
}) => (
  <span role="img" className={tone ? `k-${tone} k-keeps-color` : ""} title={explanation} aria-label={explanation}>
    {text}
  </span>
);
