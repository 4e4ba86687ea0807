import { observer } from "mobx-react-lite";
import { isValidElement, memo, type ReactNode } from "react";
import { FormSection } from "../common/form.tsx";
import { SearchTextContext } from "../common/long_text.tsx";

/** One row of a settings page: what the search looks at, and what is shown. */
export interface SearchableRow {
  label: string;
  /** False: a note that follows the row before it. */
  searchable?: boolean;
  view: ReactNode;
}

export interface SearchableSection {
  title: string;
  rows: readonly SearchableRow[];
}

/** What a row says beside its name: players may remember only that. */
function wordsOf(node: ReactNode): string {
  if (typeof node === "string") return node;
  if (Array.isArray(node)) return node.map(wordsOf).join("");
  if (!isValidElement<{ help?: ReactNode; text?: ReactNode; children?: ReactNode }>(node)) return "";
  const { help, text, children } = node.props;
  return wordsOf(help) + wordsOf(text) + wordsOf(children);
}

/** Which rows a search leaves; one that meets the section's title leaves them all. */
function visibleRows({ rows, title }: SearchableSection, query: string): boolean[] {
  const wanted = query.toLowerCase();
  const isIn = (text: string) => text.toLowerCase().includes(wanted);
  let above = false;
  return rows.map(({ label, searchable = true, view }) => {
    if (query === "") return true;
    if (searchable) above = isIn(title) || isIn(label) || isIn(wordsOf(view));
    return above;
  });
}

interface Props {
  /** Each is made anew only when something that it shows has changed. */
  sections: readonly { get(): SearchableSection | null }[];
  query: string;
}

/**
 * Sections one under another, with lines between them. What a search leaves out is only hidden: to draw the rows again
 * takes a phone longer than the player's next key.
 */
export const Sections = observer(({ sections, query }: Props) => {
  let count = 0;
  const shown = sections.map((one) => {
    const section = one.get();
    if (!section) return null;
    const visible = visibleRows(section, query);
    const isFirst = count === 0;
    if (visible.includes(true)) count++;
    return <Part key={section.title} section={section} isFirst={isFirst} visible={visible.map(Number).join("")} />;
  });
  return (
    <SearchTextContext value={query}>
      {shown}
      {count === 0 && (
        <p className="k-quiet" style={{ textAlign: "center", padding: 24 }}>
          No setting on this page mentions "{query}"
        </p>
      )}
    </SearchTextContext>
  );
});

interface PartProps {
  section: SearchableSection;
  isFirst: boolean;
  /** 1 or 0 for each row: a text, so that a key that leaves a section as it is costs nothing there. */
  visible: string;
}

const Part = memo(({ section: { title, rows }, isFirst, visible }: PartProps) => (
  <div className="k-part" aria-hidden={!visible.includes("1")}>
    {!isFirst && <hr />}
    <FormSection title={title}>
      {rows.map((row, place) => (
        <div key={row.label} aria-hidden={visible[place] === "0"}>
          {row.view}
        </div>
      ))}
    </FormSection>
  </div>
));
