import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { FormSection } from "../../widgets/common/form.tsx";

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

/** Which rows a search leaves; one that meets the section's title leaves them all. */
export function visibleRows({ rows, title }: SearchableSection, query: string): Set<SearchableRow> {
  const wanted = query.toLowerCase();
  const inTitle = title.toLowerCase().includes(wanted);
  let above = false;
  const visible = rows.filter(({ label, searchable = true }) => {
    if (query === "") return true;
    if (searchable) above = inTitle || label.toLowerCase().includes(wanted);
    return above;
  });
  return new Set(visible);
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
    if (visible.size > 0) count++;
    return (
      <div key={section.title} className="k-part" hidden={visible.size === 0}>
        {count > 1 && <hr />}
        <FormSection title={section.title}>
          {section.rows.map((row) => (
            <div key={row.label} hidden={!visible.has(row)}>
              {row.view}
            </div>
          ))}
        </FormSection>
      </div>
    );
  });
  return (
    <>
      {shown}
      {count === 0 && (
        <p className="k-quiet" style={{ textAlign: "center", padding: 24 }}>
          No setting has "{query}" in its name
        </p>
      )}
    </>
  );
});
