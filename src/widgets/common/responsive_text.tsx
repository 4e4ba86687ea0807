import { useLayoutEffect, useRef, useState } from "react";

const maxLines = 3;
const lineHeight = 0.9;

/** A short bold label that shrinks from 11 to 8 points until its words fit in three lines. */
export function ResponsiveText({ text }: { text: string }) {
  const textRef = useRef<HTMLSpanElement>(null);
  const [size, setSize] = useState(11);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the size has to be measured again for a new text
  useLayoutEffect(() => {
    const element = textRef.current;
    if (!element) return;
    // Forbids breaks within words, which are allowed only at the smallest font size.
    element.style.overflowWrap = "normal";
    for (let points = 11; ; points--) {
      element.style.fontSize = `${points / 16}rem`;
      const maxHeight = Number.parseFloat(getComputedStyle(element).fontSize) * lineHeight * maxLines;
      const isTextFitting = element.scrollHeight <= Math.ceil(maxHeight) && element.scrollWidth <= element.clientWidth;
      if (points === 8 || isTextFitting) {
        element.style.overflowWrap = "anywhere";
        setSize(points);
        return;
      }
    }
  }, [text]);

  return (
    <span
      ref={textRef}
      style={{
        fontSize: `${size / 16}rem`,
        fontWeight: 700,
        lineHeight,
        textAlign: "center",
        display: "-webkit-box",
        WebkitLineClamp: maxLines,
        WebkitBoxOrient: "vertical",
        overflow: "hidden",
        overflowWrap: "anywhere",
      }}
    >
      {text}
    </span>
  );
}
