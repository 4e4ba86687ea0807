/** For keys, addresses and code: a phone's keyboard neither begins them with a capital nor corrects them. */
export const asTyped = { autoCapitalize: "none", autoCorrect: "off", spellCheck: false } as const;
