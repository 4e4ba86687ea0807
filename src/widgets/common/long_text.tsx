import { createContext, useContext, useState } from "react";

/** About two lines on a phone. */
const mostLetters = 116;
const firstLetters = 98;
/** A sentence of which no more would show waits whole. */
const fewLetters = 12;

/** What the player searches the page for. */
export const SearchedText = createContext("");

function beginningOf(text: string): string {
  const beginning = text.slice(0, text.lastIndexOf(" ", firstLetters));
  const end = beginning.lastIndexOf(". ") + 1;
  return end > beginning.length - fewLetters ? beginning.slice(0, end) : `${beginning}...`;
}

/** As much as the eye takes in while it looks for something else, and the rest on demand. */
export function LongText({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false);
  const searched = useContext(SearchedText).toLowerCase();
  if (isWhole || text.length < mostLetters) return text;
  const beginning = beginningOf(text);
  const isFound = (text: string) => text.toLowerCase().includes(searched);
  if (isFound(text) && !isFound(beginning)) return text;
  return (
    <>
      {beginning}{" "}
      <button type="button" className="k-tap k-more" onClick={() => setIsWhole(true)}>
        More
      </button>
    </>
  );
}
