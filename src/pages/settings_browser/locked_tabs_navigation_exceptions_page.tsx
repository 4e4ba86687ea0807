/*
 * Shows one form for a pair of URLs above the list of saved pairs, and uses that form both for
 * adding and for editing. The saved pairs live in the settings provider, while the component holds
 * just the typed texts, the error message and the pair being edited. Tapping a row's edit button
 * copies its pair into the form. Submitting an edit removes the old pair and adds the typed one,
 * so a saved pair isn't changed in place.
 */
import { mdiDeleteOutline, mdiPencilOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { type FormEvent, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { noAutoCorrectProps } from "../../widgets/common/no_auto_correct.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";

/**
 * The type doesn't fix the length at two, which is why `savePair` gives both elements a default
 * when it takes them apart.
 */
type UrlPair = readonly string[];

/**
 * Serves as the initial and the reset value of the form and as the baseline for unsaved text. It
 * is shared, so edits must go through `with`, which returns a copy.
 */
const emptyUrlPair: UrlPair = ["", ""];

/** Edits pairs of URLs between which a fully locked tab may navigate. */
const LockedTabsNavigationExceptionsPage = observer(() => {
  const settings = the("SettingsProvider");
  const savedPairs = settings.lockedTabsNavigationExceptions;
  const [typedPair, setTypedPair] = useState(emptyUrlPair);
  const [error, setError] = useState("");
  // Holds the pair object itself instead of its index, because an index would point to another
  // pair once an earlier one is deleted. Null means that the form adds a new pair.
  const [editedPair, setEditedPair] = useState<UrlPair | null>(null);
  // A ref takes effect at once and causes no render, so a second submit sees the flag whichever
  // render its handler comes from.
  const hasJustSaved = useRef(false);

  // Null ends an edit and empties the fields: Cancel, a successful save and the deletion of the
  // edited pair all use it. The error is cleared too, since it belongs to the previous attempt.
  const startEditing = (pair: UrlPair | null) => {
    setEditedPair(pair);
    setTypedPair(pair ?? emptyUrlPair);
    setError("");
  };
  const savePair = (event: FormEvent) => {
    // Without this, the browser would submit the form itself and load a new page.
    event.preventDefault();
    // Trims before the checks, so that a field with only spaces counts as empty and " x " is saved
    // as "x".
    const [firstUrl = "", secondUrl = ""] = typedPair.map((url) => url.trim());
    // Ignores the second tap of a double tap: the first one has saved and emptied the fields.
    if (hasJustSaved.current && firstUrl === "" && secondUrl === "") return;
    // Returns without touching the typed texts or the edited pair, so the user can complete the
    // form and submit again.
    if (firstUrl === "" || secondUrl === "") {
      setError("Both URLs must be provided.");
      return;
    }
    // Looks up the index now, because other pairs may have been removed while this one was edited.
    const editedIndex = editedPair ? savedPairs.indexOf(editedPair as string[]) : -1;
    // Removes before adding, because the index refers to the list as it was before the addition.
    // With pairs a, b and c, editing b and deleting a meanwhile gives index 0, so b goes and c
    // stays. An index of -1, for a new pair or one that is no longer in the list, leads to an
    // addition only.
    if (editedIndex >= 0) settings.removeLockedTabNavigationException(editedIndex);
    settings.addLockedTabNavigationException(firstUrl, secondUrl);
    startEditing(null);
    hasJustSaved.current = true;
    // Limits the guard to the short pause after saving. Later, submitting empty fields shows the
    // error again. A pair typed during the pause is still saved, because the guard also requires
    // both fields to be empty.
    const ignoreSecondTap = async () => {
      await pauseAfterButtonChange();
      hasJustSaved.current = false;
    };
    unawaited(ignoreSecondTap, "exception");
  };

  // A field's `data-unsaved` compares its text with the starting point of the edit: when the pair
  // a, b is edited and only the second field becomes x, only that one is marked. As for the row
  // keys, three pairs get 3, 2 and 1; deleting the first leaves 2 and 1, so the other rows keep
  // theirs.
  return (
    <PageFrame title="Locked Tabs Exceptions" appBarButtons={<KuvoBrowserIcon />}>
      <div className="k-form">
        <ExceptionsExplanation />
        <form onSubmit={savePair} style={{ display: "grid", gap: 12, margin: "16px 0" }}>
          {["URL 1", "URL 2"].map((label, fieldIndex) => (
            <TextField
              key={label}
              label={label}
              value={typedPair[fieldIndex]}
              onChange={(event) => setTypedPair(typedPair.with(fieldIndex, event.target.value))}
              slotProps={{
                htmlInput: {
                  "data-unsaved": typedPair[fieldIndex] !== (editedPair ?? emptyUrlPair)[fieldIndex],
                  inputMode: "url",
                  autoComplete: "off",
                  ...noAutoCorrectProps,
                },
              }}
            />
          ))}
          {error && (
            <p className="k-red" role="alert">
              {error}
            </p>
          )}
          <div className="k-line" style={{ justifyContent: "center" }}>
            <Button type="submit" variant="contained">
              {editedPair ? "Update Exception" : "Add Exception"}
            </Button>
            {editedPair && <Button onClick={() => startEditing(null)}>Cancel</Button>}
          </div>
        </form>
        <hr />
        <FormSection title="EXCEPTIONS">
          {savedPairs.map((pair, pairIndex) => (
            // Uses keys that count from the end, so that the next row doesn't reuse the removed row's button. A second
            // tap then can't delete another pair by accident.
            <div
              // biome-ignore lint/suspicious/noArrayIndexKey: two pairs may be identical
              key={savedPairs.length - pairIndex}
              className="k-row"
              style={{ padding: "6px 0", borderBottom: "1px solid var(--line)" }}
            >
              <dl className="k-grow k-t12" style={{ margin: 0, overflowWrap: "anywhere" }}>
                {pair.map((url, urlIndex) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: the two URLs never change their order
                  <div key={urlIndex}>
                    <dt>
                      <b>URL {urlIndex + 1}</b>
                    </dt>
                    <dd className="k-blue" style={{ margin: 0 }}>
                      {url}
                    </dd>
                  </div>
                ))}
              </dl>
              <IconButton
                icon={mdiPencilOutline}
                label={`Edit ${pair.join(" and ")}`}
                onTap={() => startEditing(pair)}
              />
              <IconButton
                icon={mdiDeleteOutline}
                label={`Delete ${pair.join(" and ")}`}
                className="k-red"
                onTap={() => {
                  // Ends the edit of a pair that is about to go; otherwise "Update Exception"
                  // would no longer find it and would add it back as a new one. The comparison is
                  // by identity, so an equal text in another row isn't enough.
                  if (pair === editedPair) startEditing(null);
                  settings.removeLockedTabNavigationException(pairIndex);
                }}
              />
            </div>
          ))}
          {savedPairs.length === 0 && (
            <p className="k-quiet" style={{ textAlign: "center" }}>
              None: locked tabs stay where they are
            </p>
          )}
        </FormSection>
      </div>
    </PageFrame>
  );
});

export default LockedTabsNavigationExceptionsPage;

function ExceptionsExplanation() {
  // Takes the host from the configured game site, so the example in the text fits the site in use.
  // `host` has no protocol but keeps a port that isn't the default. The configured value must be
  // an absolute URL, or the constructor throws.
  const { host } = new URL(platform().config.gameSite);
  const page = `${host}/factions.php?step=your`;
  return (
    <div className="k-t12">
      <p>
        By adding URL pairs, you can allow navigation between both in a locked tab. Note: the browser will look for
        matching patterns between URLs (e.g., if you just input 'item' in both, browsing between URLs containing 'item'
        will be allowed). You can be as specific or as general as you prefer.
      </p>
      <p style={{ marginTop: 12, overflowWrap: "anywhere" }}>
        IMPORTANT: bear in mind that Zendra will sometimes change URLs during navigation (the URL you browse to is not
        the same one you can copy after the page finishes loading). To mitigate this, you can also use '*' as a
        wildcard. For example, {page}* will match {page} (navigation attempt) and {page}&type=1 (final URL shown).
      </p>
    </div>
  );
}
