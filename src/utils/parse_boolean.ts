/** Converts a text of the remote configuration to a boolean. `missing` is the result when there is no text. */
export const parseBoolean = (text: string | undefined, missing: boolean): boolean =>
  text === undefined ? missing : /^(1|true|t|yes|y|on)$/i.test(text);
