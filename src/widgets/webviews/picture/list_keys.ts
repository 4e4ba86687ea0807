import type { KeyboardEvent } from "react";

/** Time after which a typed letter begins a new search. Browsers wait as long in their own lists. */
const searchTextLifetimeMs = 1000;

/**
 * Creates a key handler for a list of option buttons, which moves the focus like a browser's own list: by arrow keys,
 * Home, End and Page keys, and by letters to the next option that begins with them. Skips disabled options.
 */
export function createListKeyHandler() {
  let searchText = "";
  let lastTypedAt = Number.NEGATIVE_INFINITY;
  return (event: KeyboardEvent<HTMLElement>) => {
    const { key, timeStamp, currentTarget: list } = event;
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const options = [...list.querySelectorAll<HTMLButtonElement>("[role=option]:not(:disabled)")];
    const index = options.indexOf(document.activeElement as HTMLButtonElement);
    const lastIndex = options.length - 1;
    const pageSize = Math.max(Math.floor(list.clientHeight / (options[0]?.offsetHeight || 1)) - 1, 1);
    const nextIndexes: Record<string, number> = {
      ArrowUp: index - 1,
      ArrowDown: index + 1,
      PageUp: index - pageSize,
      PageDown: index + pageSize,
      Home: 0,
      End: lastIndex,
    };
    let nextOption = options[Math.min(Math.max(nextIndexes[key] ?? -1, 0), lastIndex)];
    if (nextIndexes[key] === undefined) {
      if (timeStamp - lastTypedAt > searchTextLifetimeMs) searchText = "";
      // Space belongs to the search only inside a text. Otherwise it chooses the focused option.
      if (key.length !== 1 || (key === " " && searchText === "")) return;
      lastTypedAt = timeStamp;
      searchText += key.toLowerCase();
      // The same letter several times goes through all options that begin with it.
      const isSameLetter = searchText === searchText[0]!.repeat(searchText.length);
      const start = isSameLetter ? index + 1 : Math.max(index, 0);
      const wantedText = isSameLetter ? searchText[0]! : searchText;
      nextOption = [...options.slice(start), ...options.slice(0, start)].find((option) =>
        option.textContent.trim().toLowerCase().startsWith(wantedText),
      );
    }
    event.preventDefault();
    nextOption?.focus();
  };
}
