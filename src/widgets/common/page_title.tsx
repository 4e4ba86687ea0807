import type { CSSProperties, ReactNode } from "react";

interface Props {
  /** Text, or an element that replaces the title, such as a search field. */
  title: ReactNode;
  id: string;
}

/** Returns the approximate width of a text, in average letters. "M" and "W" count as one and a half. */
const estimateWidthInLetters = (text: string) => text.length + (text.match(/[MW]/g)?.length ?? 0) / 2;

/** Title in an app bar. CSS chooses the largest font size that fits beside the bar's buttons. */
export function PageTitle({ title, id }: Props) {
  const text = typeof title === "string" ? title : "";
  const longestWordWidth = Math.max(...text.split(" ").map(estimateWidthInLetters));
  return (
    <h1 id={id} className="k-grow">
      {text ? (
        <span
          className="k-clamp"
          style={{ "--letters": estimateWidthInLetters(text), "--longest": longestWordWidth } as CSSProperties}
        >
          {text}
        </span>
      ) : (
        title
      )}
    </h1>
  );
}
