/** How long a test waits for what should come at once: machines may be ten times slower than this one. */
export const patience = 60_000;
