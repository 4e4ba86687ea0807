/**
 * Whether the tests run on a machine that may be ten times slower, with several browsers at once, as `npm test` does.
 */
export const isSlowMachine = process.env.KUVO_PATIENT !== undefined;

/** How long a test waits for something that should happen at once. */
export const maxWaitMs = isSlowMachine ? 60_000 : 20_000;

/** Time after which the host has reported a press that had no effect. */
export const missedPressReportDelayMs = 1000;
