/** Converts a text of the remote configuration to a boolean. `defaultValue` is the result when there is no text. */
export const parseBoolean = (text: string | undefined, defaultValue: boolean): boolean =>
  text === undefined ? defaultValue : /^(1|true|t|yes|y|on)$/i.test(text);
