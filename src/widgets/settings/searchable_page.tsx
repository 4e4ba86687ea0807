import { mdiBackspaceOutline, mdiClose, mdiMagnify } from "@mdi/js";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { type ReactNode, type RefObject, startTransition, useEffect, useRef, useState } from "react";
import { AppBarSearchField } from "../common/app_bar_search_field.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { PageFrame } from "../common/page_frame.tsx";
import { type SearchableSection, SectionsFilteredByQuery } from "./searchable_rows.tsx";

interface Props {
  title: string;
  /** Functions that create the sections, from top to bottom. Null: the section has nothing to show at the moment. */
  sectionFactories: readonly (() => SearchableSection | null)[];
  /** Shown above the sections, but hidden during a search. */
  headerUnlessSearching?: ReactNode;
  /** Shown below `headerUnlessSearching`, also during a search. */
  alwaysVisibleContent?: ReactNode;
  /** Buttons in the app bar, before the search button. */
  appBarButtons?: ReactNode;
}

/** Number of sections in the first render, which fill a phone's screen. The others follow in deferred renders. */
const initialSectionCount = 1;

/** A settings page with a search through labels and help texts. */
export const SearchablePage = observer(
  ({ title, sectionFactories, headerUnlessSearching, alwaysVisibleContent, appBarButtons }: Props) => {
    const [mobxComputedSections] = useState(() => sectionFactories.map((createSection) => computed(createSection)));
    const [renderedCount, setRenderedCount] = useState(initialSectionCount);
    /** Null while the search field is closed. */
    const [query, setQuery] = useState<string | null>(null);
    const searchButtonRef = useRef<HTMLButtonElement>(null);
    useEffect(() => {
      if (renderedCount < mobxComputedSections.length) startTransition(() => setRenderedCount(renderedCount + 1));
    }, [renderedCount, mobxComputedSections]);

    const searchField = query !== null && (
      <PageSearchField
        placeholder={`Search ${title.toLowerCase()}`}
        setQueryOrClose={setQuery}
        openerRef={searchButtonRef}
      />
    );
    return (
      <PageFrame
        title={title}
        customBarContent={searchField || undefined}
        onBackInsteadOfClosing={query === null ? undefined : () => setQuery(null)}
        appBarButtons={
          <>
            {appBarButtons}
            <IconButton
              ref={searchButtonRef}
              icon={mdiMagnify}
              label="Search"
              captionIfRoom
              onTap={() => setQuery("")}
            />
          </>
        }
      >
        <div className="k-form">
          {query === null && headerUnlessSearching}
          {alwaysVisibleContent}
          <SectionsFilteredByQuery
            mobxComputedSections={mobxComputedSections.slice(0, renderedCount)}
            query={query ?? ""}
          />
        </div>
      </PageFrame>
    );
  },
);

interface PageSearchFieldProps {
  placeholder: string;
  /** Null closes the search. */
  setQueryOrClose(query: string | null): void;
  openerRef: RefObject<HTMLElement | null>;
}

/**
 * Search field in the app bar. Shows each typed letter at once and updates the results in a deferred render, because
 * slow phones can't do both before the next key press.
 */
function PageSearchField({ placeholder, setQueryOrClose, openerRef }: PageSearchFieldProps) {
  const [text, setText] = useState("");
  const inputRef = useRef<HTMLInputElement>(null);
  const updateQuery = (text: string) => {
    setText(text);
    startTransition(() => setQueryOrClose(text));
  };
  const clearQuery = () => {
    updateQuery("");
    inputRef.current?.focus();
  };
  return (
    <>
      <IconButton icon={mdiClose} label="End the search" onTap={() => setQueryOrClose(null)} />
      <AppBarSearchField
        ref={inputRef}
        label={placeholder}
        placeholder={`${placeholder}...`}
        value={text}
        onChange={updateQuery}
        onEscape={() => setQueryOrClose(null)}
        openerRef={openerRef}
      />
      {text && <IconButton icon={mdiBackspaceOutline} label="Clear" onTap={clearQuery} />}
    </>
  );
}
