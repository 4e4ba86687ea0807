import { createContext, useContext, useState } from "react";

/** Texts shorter than this are shown whole. It is the length of about two lines on a phone. */
const maxWholeLetters = 116;
const shortenedLetters = 98;
/** If only this many characters or fewer of the last sentence would be shown, it is left out. */
const maxFragmentLetters = 12;

/** Context with the text that the user searches the page for. */
export const SearchTextContext = createContext("");

function shortenText(text: string): string {
  const beginning = text.slice(0, text.lastIndexOf(" ", shortenedLetters));
  const end = beginning.lastIndexOf(". ") + 1;
  return end > beginning.length - maxFragmentLetters ? beginning.slice(0, end) : `${beginning}...`;
}

/**
 * Shows the beginning of a long text, with a "More" button for the rest. Shows the whole text if the search only
 * matches the hidden part.
 */
export function LongText({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false);
  const searched = useContext(SearchTextContext).toLowerCase();
  if (isWhole || text.length < maxWholeLetters) return text;
  const beginning = shortenText(text);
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
