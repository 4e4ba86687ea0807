/** Whether the device is from Apple, where Command takes the place of Control in shortcuts. */
export const isAppleDevice = () => /^(Mac|iP)/.test(navigator.platform);

/**
 * Returns the key of a shortcut such as Control and C. Letters are Latin and lower case, whatever alphabet the user
 * writes in.
 */
export function getShortcutKey({ key, keyCode }: KeyboardEvent): string {
  const isLetterKey = keyCode >= 65 && keyCode <= 90;
  const latinKey = isLetterKey ? String.fromCharCode(keyCode) : key;
  return latinKey.length === 1 ? latinKey.toLowerCase() : latinKey;
}
