import { mdiClose, mdiMagnify } from "@mdi/js";
import { useEffect, useState } from "react";
import { FindField } from "../common/find_field.tsx";
import { IconButton } from "../common/icon_button.tsx";

interface Searched {
  filterText: string;
  setFilterText(text: string): void;
}

/** The search in a list's app bar. It stays in force when its field is closed: its button and a note tell. */
export function useNameSearch(title: string, { filterText, setFilterText }: Searched) {
  const [isOpen, setIsOpen] = useState(false);
  // What was typed on an earlier visit stands in no field any more.
  useEffect(() => setFilterText(""), [setFilterText]);
  return {
    title: isOpen ? (
      <FindField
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
        path={isOpen ? mdiClose : mdiMagnify}
        label={isOpen ? "Close the search field" : "Search"}
        word={isOpen ? "Close" : "Search"}
        className={filterText === "" ? "" : "k-in-force"}
        onTap={() => setIsOpen(!isOpen)}
      />
    ),
    note: !isOpen && filterText !== "" && <p className="pc-note k-orange">Only names with "{filterText}" are shown</p>,
  };
}
