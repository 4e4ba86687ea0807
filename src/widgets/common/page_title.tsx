import type { CSSProperties, ReactNode } from "react";

interface Props {
  /** Or what stands in its place, such as a search field. */
  title: ReactNode;
  id: string;
}

/** In usual letters: the widest take half as much again, which counts in a title as short as "War". */
const widthOf = (text: string) => text.length + (text.match(/[MW]/g)?.length ?? 0) / 2;

/** As large as there is room for, beside however many buttons. */
export function PageTitle({ title, id }: Props) {
  const text = typeof title === "string" ? title : "";
  const longest = Math.max(...text.split(" ").map(widthOf));
  return (
    <h1 id={id} className="k-grow">
      {text ? (
        <span className="k-clamp" style={{ "--letters": widthOf(text), "--longest": longest } as CSSProperties}>
          {text}
        </span>
      ) : (
        title
      )}
    </h1>
  );
}
