/** Props for text fields that hold keys, addresses or code. Phones would otherwise capitalize or correct the text. */
export const noAutoCorrectProps = { autoCapitalize: "none", autoCorrect: "off", spellCheck: false } as const;
