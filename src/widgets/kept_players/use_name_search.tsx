import { mdiClose, mdiMagnify } from "@mdi/js";
import { useEffect, useState } from "react";
import { AppBarSearchField } from "../common/app_bar_search_field.tsx";
import { IconButton } from "../common/icon_button.tsx";

interface NameFilterTextAndSetter {
  filterText: string;
  setFilterText(text: string): void;
}

/**
 * Returns the title, button and note for a name search in a list's app bar. The search stays active when its field is
 * closed; the button and the note then show that.
 */
export function useNameSearchElements(title: string, { filterText, setFilterText }: NameFilterTextAndSetter) {
  const [isOpen, setIsOpen] = useState(false);
  // Clears the text from an earlier visit, which no field shows any more.
  useEffect(() => setFilterText(""), [setFilterText]);
  return {
    title: isOpen ? (
      <AppBarSearchField
        label={`search ${title.toLowerCase()}`}
        value={filterText}
        onChange={setFilterText}
        onEscape={() => setIsOpen(false)}
      />
    ) : (
      title
    ),
    button: (
      <IconButton
        icon={isOpen ? mdiClose : mdiMagnify}
        label={isOpen ? "Close the search field" : "Search"}
        captionIfRoom={isOpen ? "Close" : "Search"}
        className={filterText === "" ? "" : "k-in-force"}
        onTap={() => setIsOpen(!isOpen)}
      />
    ),
    note: !isOpen && filterText !== "" && <p className="pc-note k-orange">Only names with "{filterText}" are shown</p>,
  };
}
