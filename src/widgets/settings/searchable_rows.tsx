import { observer } from "mobx-react-lite";
import { isValidElement, memo, type ReactNode } from "react";
import { FormSection } from "../common/form.tsx";
import { SearchTextContext } from "../common/long_text.tsx";

/** A row of a settings page, with the label that the search looks for. */
export interface SearchableRow {
  label: string;
  /** False for notes, which are shown together with the row before them. */
  searchable?: boolean;
  view: ReactNode;
}

export interface SearchableSection {
  title: string;
  rows: readonly SearchableRow[];
}

/** Returns the texts inside a row's view, such as help texts, so that the search finds them, too. */
function wordsOf(node: ReactNode): string {
  if (typeof node === "string") return node;
  if (Array.isArray(node)) return node.map(wordsOf).join("");
  if (!isValidElement<{ help?: ReactNode; text?: ReactNode; children?: ReactNode }>(node)) return "";
  const { help, text, children } = node.props;
  return wordsOf(help) + wordsOf(text) + wordsOf(children);
}

/** Returns for each row whether the search shows it. If the section's title matches, all its rows are shown. */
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
  /** Computed values, which create a section again only when its data has changed. */
  sections: readonly { get(): SearchableSection | null }[];
  query: string;
}

/**
 * Shows the sections with lines between them. Rows that don't match the search are only hidden, because slow phones
 * can't render them again before the next key press.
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
  /** 1 or 0 for each row. This is a string so that `memo` skips sections in which nothing has changed. */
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
