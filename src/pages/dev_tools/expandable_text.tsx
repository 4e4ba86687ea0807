import { useState } from "react";

/** Number of characters shown at first. Browsers need minutes to lay out the longest texts of web pages. */
const maxCollapsedLength = 5000;
/** Matches parts of a text of at most `maxCollapsedLength` characters, which end at line breaks where possible. */
const textChunkPattern = new RegExp(`[^]{1,${maxCollapsedLength}}(?:\\n|$)|[^]{1,${maxCollapsedLength}}`, "gu");
/** Maximum number of characters in a table row. More than two lines on a wide screen. */
const maxRowTextLength = 500;

/** Cuts a web page's text to `maxRowTextLength` characters, because rows and titles can't show more anyway. */
export const cutToRowLength = (text: string) => text.slice(0, maxRowTextLength);

/** Shows the beginning of a web page's text, with a "More" button for the rest. */
export function ExpandableText({ text }: { text: string }) {
  const [isExpanded, setIsExpanded] = useState(false);
  if (text.length <= maxCollapsedLength) return text;
  // Renders the text in parts, so that the browser can skip the layout of invisible ones.
  if (isExpanded)
    return text.match(textChunkPattern)!.map((part, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts never change their order
      <span key={index} className="dt-part">
        {part}
      </span>
    ));
  return (
    <>
      {text.slice(0, maxCollapsedLength)}...{" "}
      <button type="button" className="k-tap k-more" onClick={() => setIsExpanded(true)}>
        More
      </button>
    </>
  );
}
