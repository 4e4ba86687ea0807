import type { Compared, Training } from "../../providers/strength/training.ts";

/** By count, with its mark where there is room and where there isn't. */
const marks = [
  ["xanax", "XAN", "X", "Xanax"],
  ["refills", "RFL", "R", "Refills"],
  ["enhancers", "ENH", "E", "Enhancers"],
  ["cans", "CAN", "C", "Cans"],
  ["awards", "AWD", "A", "Awards"],
] as const;

const compare = ({ difference }: Compared) =>
  difference === 0 ? "as many as you" : `${Math.abs(difference)} ${difference > 0 ? "more" : "less"} than you`;

/** How much somebody has trained beside the player: "XAN RFL ENH CAN AWD [SSL]", or "X R E C [SSL]". */
export function TrainingMarks({ training, short = false }: { training: Training; short?: boolean }) {
  const { gymLock } = training;
  return (
    <span className="st-marks">
      {marks.map(([count, long, letter, name]) => {
        const compared = training[count];
        if (!compared || (short && count === "awards")) return null;
        return (
          <span
            key={count}
            className={compared.tone ? `k-${compared.tone}` : ""}
            title={`${name}: ${compare(compared)}`}
          >
            {short ? letter : long}
          </span>
        );
      })}
      {gymLock && (
        <span className={`k-${gymLock}`} title="How likely they use the Sports Science Lab">
          [SSL]
        </span>
      )}
    </span>
  );
}
