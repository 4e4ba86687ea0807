/** Whether tests may take ten times longer. `npm test` sets this, as it runs several browsers at once. */
export const isSlowMachine = process.env.KUVO_PATIENT !== undefined;

/** Maximum time that a test waits for something that should happen immediately. */
export const maxWaitMs = isSlowMachine ? 60_000 : 20_000;

/** Time within which the host reports that it has ignored a press. */
export const missedPressReportDelayMs = 1000;
