import { Fragment, type ReactElement, type ReactNode } from "react";
import { FormSection } from "../../widgets/common/form.tsx";

/** One row of a settings page: what the search looks at, and what is shown. */
export interface SearchableRow {
  label: string;
  /** False: a note that follows the row before it. */
  searchable?: boolean;
  view: ReactNode;
}

/** Which rows a search leaves; one that meets the section's title leaves them all. */
export function visibleRows(rows: readonly SearchableRow[], query: string, title: string): SearchableRow[] {
  const wanted = query.toLowerCase();
  const inTitle = title.toLowerCase().includes(wanted);
  let above = false;
  return rows.filter(({ label, searchable = true }) => {
    if (query === "") return true;
    if (searchable) above = inTitle || label.toLowerCase().includes(wanted);
    return above;
  });
}

/** The section with its visible rows, or null when the search leaves none. */
export function buildSectionWithRows(
  rows: readonly SearchableRow[],
  query: string,
  title: string,
): ReactElement | null {
  const visible = visibleRows(rows, query, title);
  if (visible.length === 0) return null;
  return (
    <FormSection key={title} title={title}>
      {visible.map(({ label, view }) => (
        <Fragment key={label}>{view}</Fragment>
      ))}
    </FormSection>
  );
}

/** Sections one under another, with lines between them. */
export function Sections({ sections }: { sections: (ReactElement | null)[] }) {
  const shown = sections.filter((section) => section !== null);
  return shown.map((section, place) => (
    <Fragment key={section.key}>
      {place > 0 && <hr />}
      {section}
    </Fragment>
  ));
}
