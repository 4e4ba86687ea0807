import { useState } from "react";

/** About two lines on a phone. */
const mostLetters = 116;
const firstLetters = 98;

/** As much as the eye takes in while it looks for something else, and the rest on demand. */
export function LongText({ text }: { text: string }) {
  const [isWhole, setIsWhole] = useState(false);
  if (isWhole || text.length < mostLetters) return text;
  return (
    <>
      {text.slice(0, text.lastIndexOf(" ", firstLetters))}...{" "}
      <button type="button" className="k-tap k-more" onClick={() => setIsWhole(true)}>
        More
      </button>
    </>
  );
}
