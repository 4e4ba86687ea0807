/**
 * Returns the seconds that a text such as "0 days, 1 hour and 5 minutes" stands for, or null if it contains no time.
 */
export function parseRelativeSeconds(text: string): number | null {
  const secondsPerUnit: Record<string, number> = { day: 86_400, hour: 3600, minute: 60, second: 1 };
  const durationParts = [...text.matchAll(/(\d+)\s+(day|hour|minute|second)s?/gi)];
  if (durationParts.length === 0) return null;
  return durationParts.reduce(
    (sum, [, number, unit]) => sum + Number(number) * secondsPerUnit[unit!.toLowerCase()]!,
    0,
  );
}

export type RacingLivePhase = "waiting" | "racing" | "finished";

export interface RacingLiveActivityState {
  phase: RacingLivePhase;
  /** Seconds until the race starts or ends; null if unknown. */
  seconds: number | null;
  /** The user's result, such as their position. */
  result: string;
}

/** Returns the state of the user's race from the texts of the game's status icons. Null means that there is no race. */
export function getRaceState({
  icon17,
  icon18,
}: Record<"icon17" | "icon18", string | null>): RacingLiveActivityState | null {
  const raceText = icon17 ?? "";
  const result = (icon18 ?? "").replace(/^\s*Racing\s*-\s*/i, "").trim();
  const seconds = parseRelativeSeconds(raceText);
  // Ignores the "racing" icon once there is a result. Right after the finish, the game shows both icons for a moment.
  if (raceText.includes("Currently racing") && !result) return { phase: "racing", seconds, result };
  if (raceText.includes("Waiting for a race to start")) return { phase: "waiting", seconds, result };
  return result ? { phase: "finished", seconds: null, result } : null;
}
