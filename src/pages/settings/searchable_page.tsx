import { mdiBackspaceOutline, mdiClose, mdiMagnify } from "@mdi/js";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { type ReactNode, startTransition, useEffect, useState } from "react";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { type SearchableSection, Sections } from "./searchable_rows.tsx";

interface Props {
  title: string;
  /** One a section, from top to bottom; null: it has nothing to show now. */
  sections: readonly (() => SearchableSection | null)[];
  /** Stands above the sections; a search puts it away. */
  top?: ReactNode;
  /** In the bar, before the search. */
  actions?: ReactNode;
}

/** As many as a phone shows at first; the others follow without holding anything up. */
const firstSections = 1;

/** A page of settings with a search through their names and explanations. */
export const SearchablePage = observer(({ title, sections, top, actions }: Props) => {
  const [all] = useState(() => sections.map((section) => computed(section)));
  const [drawn, setDrawn] = useState(firstSections);
  /** Null: no search. */
  const [query, search] = useState<string | null>(null);
  useEffect(() => {
    if (drawn < all.length) startTransition(() => setDrawn(drawn + 1));
  }, [drawn, all]);

  const bar = query !== null && <Search hint={`Search ${title.toLowerCase()}`} search={search} />;
  return (
    <PageFrame
      title={title}
      bar={bar || undefined}
      actions={
        <>
          {actions}
          <IconButton path={mdiMagnify} label="Search" onTap={() => search("")} />
        </>
      }
    >
      <div className="k-form">
        {query === null && top}
        <Sections sections={all.slice(0, drawn)} query={query ?? ""} />
      </div>
    </PageFrame>
  );
});

/** The letter comes first, what it finds right behind: a phone can't draw both before the player's next key. */
function Search({ hint, search }: { hint: string; search(query: string | null): void }) {
  const [text, setText] = useState("");
  const type = (text: string) => {
    setText(text);
    startTransition(() => search(text));
  };
  return (
    <>
      <IconButton path={mdiClose} label="End the search" onTap={() => search(null)} />
      <input
        // biome-ignore lint/a11y/noAutofocus: the player has just asked to type here
        autoFocus
        className="k-find"
        placeholder={`${hint}...`}
        aria-label={hint}
        value={text}
        onChange={(event) => type(event.target.value)}
      />
      {text && <IconButton path={mdiBackspaceOutline} label="Clear" onTap={() => type("")} />}
    </>
  );
}
