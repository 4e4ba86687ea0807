/** Whether `npm test` runs the tests. They may take longer then, as several browsers share the machine. */
export const isNpmTestRun = process.env.KUVO_PATIENT !== undefined;

/** Maximum time that a test waits for something that should happen immediately. */
export const maxWaitMs = isNpmTestRun ? 60_000 : 20_000;

/** Time within which the host reports that it has ignored a press. */
export const maxPressRejectionDelayMs = 1000;
