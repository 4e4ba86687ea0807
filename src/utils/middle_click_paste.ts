/** Number of the mouse's middle button in a MouseEvent. */
export const middleMouseButton = 1;

/**
 * Lets a middle click paste only into the text field under the mouse. On Linux, browsers paste the text that was last
 * selected in any window into the field that has the focus, wherever the click is. Somebody who closes a tab while they
 * write a message would otherwise add a foreign text to the message.
 */
export function preventMiddleClickPasteElsewhere() {
  const preventUnlessOnFieldOrLink = (event: MouseEvent) => {
    // Leaves links to the browser, too, which opens them in a new tab.
    const isOnFieldOrLink = (event.target as Element).closest?.("input, textarea, [contenteditable], a");
    if (event.button === middleMouseButton && !isOnFieldOrLink) event.preventDefault();
  };
  // Chromium pastes on "mouseup", Firefox on "auxclick".
  for (const type of ["mouseup", "auxclick"] as const) window.addEventListener(type, preventUnlessOnFieldOrLink);
}
