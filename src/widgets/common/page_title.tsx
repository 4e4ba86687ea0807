import type { CSSProperties, ReactNode } from "react";

interface Props {
  /** Or what stands in its place, such as a search field. */
  title: ReactNode;
  id: string;
}

/** As large as its longest word has room for, beside however many buttons. */
export function PageTitle({ title, id }: Props) {
  const words = typeof title === "string" ? title.split(" ") : [];
  const style = { "--letters": Math.max(...words.map(({ length }) => length)) } as CSSProperties;
  return (
    <h1 id={id} className="k-grow">
      {words.length > 0 ? (
        <span className="k-clamp" style={style}>
          {title}
        </span>
      ) : (
        title
      )}
    </h1>
  );
}
