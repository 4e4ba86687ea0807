/*
 * Turns the typed text into a wiki address and hands it to the web page dialog. The trimmed text
 * decides both the button's label and the address, so the two always agree, and spaces alone count
 * as empty.
 */
import Button from "@mui/material/Button";
import { type FormEvent, useState } from "react";
import { showDialog } from "../providers/navigation.ts";
import { getGameUrl } from "../services/open_link.ts";
import { PageFrame } from "../widgets/common/page_frame.tsx";
import { SearchField } from "../widgets/common/search_field.tsx";

/** Searches the game's wiki. The result opens in a dialog over the app, which leaves the browser's tabs alone. */
export default function WikiSearchPage() {
  const [text, setText] = useState("");
  const searchText = text.trim();
  const openSearchResult = (event: FormEvent) => {
    // Without this, the browser would submit the form itself and load a new page in place of the
    // app.
    event.preventDefault();
    // For " hit & run " the query becomes `hit%20%26%20run`. Unencoded, the ampersand would end
    // the search parameter after "hit".
    const url = getGameUrl(searchText ? `wiki?search=${encodeURIComponent(searchText)}` : "wiki");
    showDialog("WebPageDialog", { url });
  };
  return (
    <PageFrame title="Wiki">
      <form className="k-form" style={{ display: "grid", gap: 12, paddingTop: 12 }} onSubmit={openSearchResult}>
        <SearchField placeholder="What are you looking for?" value={text} onChange={setText} maxLength={100} />
        <Button type="submit" variant="contained">
          {searchText ? "Search the wiki" : "Open the wiki"}
        </Button>
        <p className="k-help">The game's wiki opens over the app. Your tabs stay as they are.</p>
      </form>
    </PageFrame>
  );
}
