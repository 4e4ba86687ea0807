import { createContext, useContext, useState } from "react";

/** Texts with fewer characters are shown whole. This is the length of about two lines on a phone. */
const minLongTextCharacters = 116;
const maxPreviewCharacters = 98;
/** If fewer characters than this would remain of the sentence that is cut off, the whole sentence is left out. */
const minPartialSentenceCharacters = 12;

/** Context with the text that the user searches the page for. */
export const SearchTextToRevealContext = createContext("");

function shortenText(text: string): string {
  const beginning = text.slice(0, text.lastIndexOf(" ", maxPreviewCharacters));
  const end = beginning.lastIndexOf(". ") + 1;
  return end > beginning.length - minPartialSentenceCharacters ? beginning.slice(0, end) : `${beginning}...`;
}

/**
 * Shows the beginning of a long text, with a "More" button for the rest. Shows the whole text if the search only
 * matches the hidden part.
 */
export function TextWithMoreButton({ text }: { text: string }) {
  const [isExpanded, setIsExpanded] = useState(false);
  const searchText = useContext(SearchTextToRevealContext).toLowerCase();
  if (isExpanded || text.length < minLongTextCharacters) return text;
  const beginning = shortenText(text);
  const matchesSearch = (text: string) => text.toLowerCase().includes(searchText);
  if (matchesSearch(text) && !matchesSearch(beginning)) return text;
  return (
    <>
      {beginning}{" "}
      <button type="button" className="k-tap k-more" onClick={() => setIsExpanded(true)}>
        More
      </button>
    </>
  );
}
