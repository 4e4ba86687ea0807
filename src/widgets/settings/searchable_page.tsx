import { mdiBackspaceOutline, mdiClose, mdiMagnify } from "@mdi/js";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { type ReactNode, type RefObject, startTransition, useEffect, useRef, useState } from "react";
import { AppBarSearchField } from "../common/app_bar_search_field.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { PageFrame } from "../common/page_frame.tsx";
import { type SearchableSection, Sections } from "./searchable_rows.tsx";

interface Props {
  title: string;
  /** One a section, from top to bottom; null: it has nothing to show now. */
  sections: readonly (() => SearchableSection | null)[];
  /** Stands above the sections; a search puts it away. */
  top?: ReactNode;
  /** Stands below that, also during a search. */
  kept?: ReactNode;
  /** In the bar, before the search. */
  actions?: ReactNode;
}

/** As many as a phone shows at first; the others follow without holding anything up. */
const firstSections = 1;

/** A page of settings with a search through their names and explanations. */
export const SearchablePage = observer(({ title, sections, top, kept, actions }: Props) => {
  const [all] = useState(() => sections.map((section) => computed(section)));
  const [drawn, setDrawn] = useState(firstSections);
  /** Null: no search. */
  const [query, search] = useState<string | null>(null);
  const opener = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (drawn < all.length) startTransition(() => setDrawn(drawn + 1));
  }, [drawn, all]);

  const bar = query !== null && <Search hint={`Search ${title.toLowerCase()}`} search={search} opener={opener} />;
  return (
    <PageFrame
      title={title}
      barContent={bar || undefined}
      onBack={query === null ? undefined : () => search(null)}
      actions={
        <>
          {actions}
          <IconButton ref={opener} path={mdiMagnify} label="Search" caption onTap={() => search("")} />
        </>
      }
    >
      <div className="k-form">
        {query === null && top}
        {kept}
        <Sections sections={all.slice(0, drawn)} query={query ?? ""} />
      </div>
    </PageFrame>
  );
});

interface SearchProps {
  hint: string;
  search(query: string | null): void;
  opener: RefObject<HTMLElement | null>;
}

/** The letter comes first, what it finds right behind: a phone can't draw both before the player's next key. */
function Search({ hint, search, opener }: SearchProps) {
  const [text, setText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const type = (text: string) => {
    setText(text);
    startTransition(() => search(text));
  };
  const clear = () => {
    type("");
    field.current?.focus();
  };
  return (
    <>
      <IconButton path={mdiClose} label="End the search" onTap={() => search(null)} />
      <AppBarSearchField
        ref={field}
        label={hint}
        placeholder={`${hint}...`}
        value={text}
        onChange={type}
        onEscape={() => search(null)}
        opener={opener}
      />
      {text && <IconButton path={mdiBackspaceOutline} label="Clear" onTap={clear} />}
    </>
  );
}
