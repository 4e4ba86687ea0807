/**
 * Selects the text of a field that has just appeared, so that typing replaces it. Pass this function as the field's
 * ref: it runs only once, and never selects what the user has typed.
 */
export const selectFieldText = (field: HTMLInputElement | null) => field?.select();
