import type { CSSProperties, ReactNode } from "react";

interface Props {
  /** Or what stands in its place, such as a search field. */
  title: ReactNode;
  id: string;
}

/** As large as there is room for, beside however many buttons. */
export function PageTitle({ title, id }: Props) {
  const text = typeof title === "string" ? title : "";
  const longest = Math.max(...text.split(" ").map(({ length }) => length));
  return (
    <h1 id={id} className="k-grow">
      {text ? (
        <span className="k-clamp" style={{ "--letters": text.length, "--longest": longest } as CSSProperties}>
          {text}
        </span>
      ) : (
        title
      )}
    </h1>
  );
}
