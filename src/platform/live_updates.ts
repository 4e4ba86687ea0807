export interface LiveUpdateAnswer {
  status: "started" | "updated" | "unsupported" | "error";
  sessionId?: string;
  reason?: string;
  errorMessage?: string;
}

/** Lasting notifications for a flight or a race. Events: "liveUpdate". */
export interface LiveUpdates {
  startTravel(data: Record<string, unknown>): Promise<LiveUpdateAnswer>;
  startRacing(data: Record<string, unknown>): Promise<LiveUpdateAnswer>;
  endTravel(sessionId?: string): Promise<{ success: boolean; reason?: string; errorMessage?: string }>;
  endRacing(): Promise<{ success: boolean; reason?: string; errorMessage?: string }>;
  isTravelActive(): Promise<boolean>;
  isRacingActive(): Promise<boolean>;
}
