import type { KeyboardEvent } from "react";
import type { ListOption } from "../../../platform/live_view_protocol.ts";

/** Time after which a typed letter begins a new search. Browsers wait as long in their own lists. */
const searchTextLifetimeMs = 1000;

/**
 * Creates a key handler for a list of options, which moves the focus like a browser's own list: by arrow keys, Home, End
 * and Page keys, and by letters to the next option that begins with them. Skips disabled options.
 */
export function createListKeyHandler(
  options: readonly ListOption[],
  getFocusedIndex: () => number,
  focusOption: (index: number) => void,
) {
  const enabledIndexes = options.flatMap(({ disabled }, index) => (disabled ? [] : [index]));
  let searchText = "";
  let lastTypedAt = Number.NEGATIVE_INFINITY;
  return (event: KeyboardEvent<HTMLElement>) => {
    const { key, timeStamp, currentTarget: list } = event;
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const position = enabledIndexes.indexOf(getFocusedIndex());
    const lastPosition = enabledIndexes.length - 1;
    const optionHeight = list.querySelector<HTMLElement>("[role=option]")?.offsetHeight || 1;
    const pageSize = Math.max(Math.floor(list.clientHeight / optionHeight) - 1, 1);
    const nextPositions: Record<string, number> = {
      ArrowUp: position - 1,
      ArrowDown: position + 1,
      PageUp: position - pageSize,
      PageDown: position + pageSize,
      Home: 0,
      End: lastPosition,
    };
    let nextIndex = enabledIndexes[Math.min(Math.max(nextPositions[key] ?? -1, 0), lastPosition)];
    if (nextPositions[key] === undefined) {
      if (timeStamp - lastTypedAt > searchTextLifetimeMs) searchText = "";
      // Space belongs to the search only inside a text. Otherwise it chooses the focused option.
      if (key.length !== 1 || (key === " " && searchText === "")) return;
      lastTypedAt = timeStamp;
      searchText += key.toLowerCase();
      // The same letter several times goes through all options that begin with it.
      const isSameLetter = searchText === searchText[0]!.repeat(searchText.length);
      const start = isSameLetter ? position + 1 : Math.max(position, 0);
      const wantedText = isSameLetter ? searchText[0]! : searchText;
      nextIndex = [...enabledIndexes.slice(start), ...enabledIndexes.slice(0, start)].find((index) =>
        options[index]!.label.trim().toLowerCase().startsWith(wantedText),
      );
    }
    event.preventDefault();
    if (nextIndex !== undefined) focusOption(nextIndex);
  };
}
