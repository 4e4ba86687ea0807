import { observer } from "mobx-react-lite";
import { isValidElement, memo, type ReactNode } from "react";
import { FormSection } from "../common/form.tsx";
import { SearchTextToRevealContext } from "../common/long_text.tsx";

/** A row of a settings page, with the label that the search looks for. */
export interface SearchableRow {
  label: string;
  /** False for notes, which are shown together with the row before them. */
  isSearchable?: boolean;
  view: ReactNode;
}

export interface SearchableSection {
  title: string;
  rows: readonly SearchableRow[];
}

/** Returns the texts inside a row's view, such as help texts, so that the search finds them, too. */
function getReactNodeText(node: ReactNode): string {
  if (typeof node === "string") return node;
  if (Array.isArray(node)) return node.map(getReactNodeText).join("");
  if (!isValidElement<{ help?: ReactNode; text?: ReactNode; children?: ReactNode }>(node)) return "";
  const { help, text, children } = node.props;
  return getReactNodeText(help) + getReactNodeText(text) + getReactNodeText(children);
}

/** Returns for each row whether the search shows it. If the section's title matches, all its rows are shown. */
function getRowVisibilities({ rows, title }: SearchableSection, query: string): boolean[] {
  const searchText = query.toLowerCase();
  const matchesQuery = (text: string) => text.toLowerCase().includes(searchText);
  let isRowAboveVisible = false;
  return rows.map(({ label, isSearchable = true, view }) => {
    if (query === "") return true;
    if (isSearchable)
      isRowAboveVisible = matchesQuery(title) || matchesQuery(label) || matchesQuery(getReactNodeText(view));
    return isRowAboveVisible;
  });
}

interface Props {
  /** Computed values, which create a section again only when its data has changed. */
  mobxComputedSections: readonly { get(): SearchableSection | null }[];
  query: string;
}

/**
 * Shows the sections with lines between them. Rows that don't match the search are only hidden, because slow phones
 * can't render them again before the next key press.
 */
export const SectionsFilteredByQuery = observer(({ mobxComputedSections, query }: Props) => {
  let visibleSectionCount = 0;
  const sectionViews = mobxComputedSections.map((computedSection) => {
    const section = computedSection.get();
    if (!section) return null;
    const areRowsVisible = getRowVisibilities(section, query);
    const isFirst = visibleSectionCount === 0;
    if (areRowsVisible.includes(true)) visibleSectionCount++;
    return (
      <SectionView
        key={section.title}
        section={section}
        isFirst={isFirst}
        rowVisibilityDigits={areRowsVisible.map(Number).join("")}
      />
    );
  });
  return (
    <SearchTextToRevealContext value={query}>
      {sectionViews}
      {visibleSectionCount === 0 && (
        <p className="k-quiet" style={{ textAlign: "center", padding: 24 }}>
          No setting on this page mentions "{query}"
        </p>
      )}
    </SearchTextToRevealContext>
  );
});

interface SectionViewProps {
  section: SearchableSection;
  isFirst: boolean;
  /** 1 or 0 for each row. This is a string so that `memo` skips sections in which nothing has changed. */
  rowVisibilityDigits: string;
}

const SectionView = memo(({ section: { title, rows }, isFirst, rowVisibilityDigits }: SectionViewProps) => (
  <div className="k-part" aria-hidden={!rowVisibilityDigits.includes("1")}>
    {!isFirst && <hr />}
    <FormSection title={title}>
      {rows.map((row, index) => (
        <div key={row.label} aria-hidden={rowVisibilityDigits[index] === "0"}>
          {row.view}
        </div>
      ))}
    </FormSection>
  </div>
));
