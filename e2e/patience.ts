/** `npm test` runs on machines that may be ten times slower than this one, with several browsers side by side. */
export const isPatient = process.env.KUVO_PATIENT !== undefined;

/** How long a test waits for what should come at once. Whoever runs a few by hand soon learns that it doesn't. */
export const patience = isPatient ? 60_000 : 20_000;

/** By then the host has said if a tap didn't count, as the picture showed what isn't there any more. */
export const judgedMs = 1000;
