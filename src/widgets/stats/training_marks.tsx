import type { Compared, Training } from "../../providers/strength/training.ts";
import type { StrengthTone } from "../../services/strength_tone.ts";

/** By count, with its mark where there is room and where there isn't. */
const marks = [
  ["xanax", "XAN", "X", "Xanax"],
  ["refills", "RFL", "R", "Refills"],
  ["enhancers", "ENH", "E", "Enhancers"],
  ["cans", "CAN", "C", "Cans"],
  ["awards", "AWD", "A", "Awards"],
] as const;

/** That somebody uses the Sports Science Lab. */
export const probability = { green: "low", orange: "med", red: "high" } as const;

const compare = ({ difference }: Compared) =>
  difference === 0 ? "as many as you" : `${Math.abs(difference)} ${difference > 0 ? "more" : "less"} than you`;

/** How much somebody has trained beside the player: "XAN RFL ENH CAN AWD [SSL]", or "X R E C [SSL]". */
export function TrainingMarks({ training, short = false }: { training: Training; short?: boolean }) {
  const { gymLock } = training;
  return (
    <span className="st-marks">
      <span className="st-uses">
        {marks.map(([count, long, letter, name]) => {
          const compared = training[count];
          if (!compared || (short && count === "awards")) return null;
          const says = `${name}: ${compare(compared)}`;
          return <Mark key={count} text={short ? letter : long} tone={compared.tone} says={says} />;
        })}
      </span>
      {gymLock && <Mark text="[SSL]" tone={gymLock} says={`SSL probability: ${probability[gymLock]}`} />}
    </span>
  );
}

/** `says`: what its colour stands for. */
const Mark = ({ text, tone, says }: { text: string; tone: StrengthTone | null; says: string }) => (
  <span role="img" className={tone ? `k-${tone}` : ""} title={says} aria-label={says}>
    {text}
  </span>
);
