/** The seconds that a text of the game names: "0 days, 1 hour and 5 minutes". Null: none. */
export function parseRelativeSeconds(text: string): number | null {
  const units: Record<string, number> = { day: 86_400, hour: 3600, minute: 60, second: 1 };
  const parts = [...text.matchAll(/(\d+)\s+(day|hour|minute|second)s?/gi)];
  if (parts.length === 0) return null;
  return parts.reduce((sum, [, number, unit]) => sum + Number(number) * units[unit!.toLowerCase()]!, 0);
}

export type RacingLivePhase = "waiting" | "racing" | "finished";

export interface RacingLiveActivityState {
  phase: RacingLivePhase;
  /** Seconds until it starts or ends, as far as the game tells. */
  seconds: number | null;
  /** How the player came in. */
  result: string;
}

/** How the player's race stands, by the captions of their status icons. Null: there is none. */
export function raceOf({ icon17, icon18 }: Record<"icon17" | "icon18", string | null>): RacingLiveActivityState | null {
  const race = icon17 ?? "";
  const result = (icon18 ?? "").replace(/^\s*Racing\s*-\s*/i, "").trim();
  const seconds = parseRelativeSeconds(race);
  // Just over the line, both are there for a moment.
  if (race.includes("Currently racing") && !result) return { phase: "racing", seconds, result };
  if (race.includes("Waiting for a race to start")) return { phase: "waiting", seconds, result };
  return result ? { phase: "finished", seconds: null, result } : null;
}
