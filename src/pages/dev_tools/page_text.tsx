import { useState } from "react";

/** Browsers take minutes to lay out what a page may keep under one name. */
const firstLetters = 5000;
const parts = new RegExp(`[^]{1,${firstLetters}}(?:\\n|$)|[^]{1,${firstLetters}}`, "gu");
/** More than two lines at the desk. */
const rowLetters = 500;

/** Enough of a page's own text for a row or a title that cuts it anyway. */
export const beginningOf = (text: string) => text.slice(0, rowLetters);

/** A page's own text, however long: its beginning, and the rest on demand. */
export function PageText({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false);
  if (text.length <= firstLetters) return text;
  // Parts that aren't in sight cost nothing.
  if (isWhole)
    return text.match(parts)!.map((part, place) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts never move
      <span key={place} className="dt-part">
        {part}
      </span>
    ));
  return (
    <>
      {text.slice(0, firstLetters)}...{" "}
      <button type="button" className="k-tap k-more" onClick={() => setIsWhole(true)}>
        More
      </button>
    </>
  );
}
