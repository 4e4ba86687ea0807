/** The truth value of a remote configuration's text. */
export const isOn = (text: string | undefined, missing: boolean): boolean =>
  text === undefined ? missing : /^(1|true|t|yes|y|on)$/i.test(text);
