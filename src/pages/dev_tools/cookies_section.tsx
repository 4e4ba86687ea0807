/*
 * Lists the cookies of a web page and lets the user sort, open, edit, delete and add them. The
 * list and both forms share one `WebPageStorageState`: it supplies the cookies and the sort order,
 * and carries out the changes. A tap on a row opens the details dialog, from which the user can
 * switch to the edit dialog. The save and add handlers await a boolean result and pass it on to
 * the shared form parts. User input may change during that wait, so the code compares the current
 * state with what was sent before it closes or resets anything.
 */
import { mdiDeleteOutline, mdiLock } from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import FormControlLabel from "@mui/material/FormControlLabel";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { Cookie } from "../../platform/web_views.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { SortHeader } from "./sort_header.tsx";
import {
  CollapsibleSection,
  EditStorageEntryDialog,
  ExpiryDateField,
  NewStorageEntryForm,
  StorageEntryDetailsDialog,
  StorageEntryRow,
} from "./storage_parts.tsx";
import type { WebPageStorageState } from "./storage_state.ts";

const undeletableCookieText = "HttpOnly cookies cannot be deleted individually";

/**
 * `state.cookies` is falsy until the cookies are loaded. An empty array is truthy, so a page
 * without cookies gets the list with its "No cookies" text and the form instead of the loading
 * message.
 */
export const CookiesSection = observer(({ state }: { state: WebPageStorageState }) => (
  <CollapsibleSection title="Cookies">
    {state.cookies ? <CookieListAndEditor state={state} cookies={state.cookies} /> : <LoadingMessage />}
  </CollapsibleSection>
));

/**
 * One name can occur several times with different domains, paths or partitions, so the row key
 * combines all four. The name alone would give duplicate keys.
 */
const CookieListAndEditor = observer(
  ({ state, cookies }: { state: WebPageStorageState; cookies: readonly Cookie[] }) => {
    // Each opening, and the switch to editing, stores a new object. `closeDialog` relies on this:
    // it compares by identity, so a late response to the details dialog leaves an edit dialog for
    // the same cookie open.
    const [opened, setOpened] = useState<{ cookie: Cookie; isEdited: boolean } | null>(null);
    // Closes only the dialog that sent the request: before its response arrives, the user may have opened another one.
    const closeDialog = () => setOpened((now) => (now === opened ? null : now));
    const deleteCookie = (cookie: Cookie) => state.deleteGivenCookies([cookie]);
    return (
      <>
        <SortHeader
          sort={state.cookieTableSort}
          columns={[
            ["name", "Name"],
            ["value", "Value"],
          ]}
          rowButtonsHeading="Del"
        />
        {cookies.length === 0 && <p className="dt-none">No cookies for this domain.</p>}
        {state.cookieTableSort.sortRows(cookies).map((cookie) => (
          <StorageEntryRow
            key={`${cookie.name} ${cookie.domain} ${cookie.path} ${cookie.partition?.topLevelSite}`}
            cellTexts={[cookie.name, cookie.value]}
            onOpen={() => setOpened({ cookie, isEdited: false })}
          >
            {cookie.httpOnly ? (
              <span role="img" aria-label={undeletableCookieText} title={undeletableCookieText} className="k-quiet">
                <Icon path={mdiLock} />
              </span>
            ) : (
              <IconButton
                icon={mdiDeleteOutline}
                color="var(--red)"
                label={`Delete ${cookie.name}`}
                onTap={() => unawaited(deleteCookie(cookie), "delete cookie")}
              />
            )}
          </StorageEntryRow>
        ))}
        <NewCookieForm state={state} />
        <Button
          fullWidth
          color="error"
          disabled={cookies.length === 0}
          onClick={() => unawaited(state.deleteGivenCookies(cookies), "clear cookies")}
        >
          Clear all cookies for this domain
        </Button>
        {opened && !opened.isEdited && (
          <StorageEntryDetailsDialog
            title={opened.cookie.name}
            value={opened.cookie.value}
            expiresMs={opened.cookie.expiresMs}
            onEditButtonTap={() => setOpened({ ...opened, isEdited: true })}
            onDelete={opened.cookie.httpOnly ? undefined : () => deleteCookie(opened.cookie)}
            onClose={closeDialog}
          />
        )}
        {opened?.isEdited && <EditCookieDialog state={state} cookie={opened.cookie} onClose={closeDialog} />}
      </>
    );
  },
);

/**
 * Holds only the expiry date. The edited value lives in `EditStorageEntryDialog`, which passes it
 * to `saveCookie`.
 */
function EditCookieDialog({ state, cookie, onClose }: { state: WebPageStorageState; cookie: Cookie; onClose(): void }) {
  const [expiresMs, setExpiresMs] = useState(cookie.expiresMs);
  // `saveCookie` keeps the `expiresMs` of the render in which it was created, even after its
  // `await`. The ref gives it the newest choice to compare with: if 5 was sent and the user has
  // since picked 9, 9 === 5 is false and so is the result.
  const latestExpiryMs = useRef(expiresMs);
  const changeExpiry = (date: number | undefined) => {
    latestExpiryMs.current = date;
    setExpiresMs(date);
  };
  // Keeps the dialog open if the user has chosen another expiry date while the cookie was being saved.
  const saveCookie = async (value: string) =>
    (await state.changeCookieValueAndExpiry(cookie, { value, expiresMs })) && latestExpiryMs.current === expiresMs;
  return (
    <EditStorageEntryDialog name={cookie.name} value={cookie.value} onSave={saveCookie} onClose={onClose}>
      <ExpiryDateField label="Expires Date" expiresMs={expiresMs} onChange={changeExpiry} />
    </EditStorageEntryDialog>
  );
}

/**
 * Also serves as the type of the texts that `addCookie` receives, so its keys must match those in
 * `newCookieFields`.
 */
const emptyCookie = { name: "", value: "", domain: "", path: "/" };
const newCookieFields = [
  ["name", "Cookie Name"],
  ["value", "Cookie Value"],
  ["domain", "Cookie Domain"],
  ["path", "Cookie Path"],
] as const;

function NewCookieForm({ state }: { state: WebPageStorageState }) {
  const [isSecure, setIsSecure] = useState(false);
  const [expiresMs, setExpiresMs] = useState<number>();
  const addCookie = async ({ domain, ...texts }: typeof emptyCookie) => {
    // An empty domain field is passed as undefined, not as an empty string. The other texts go
    // through unchanged.
    const isAdded = await state.addCookie({ ...texts, domain: domain || undefined, secure: isSecure, expiresMs });
    if (isAdded) {
      // Resets the fields for the next cookie, except those that the user has changed while this one was being saved.
      setIsSecure((now) => now !== isSecure && now);
      // With 5 sent, a date that is still 5 is cleared, while a newly picked 9 stays. After a
      // failure neither reset runs, so the user can try again with the same input.
      setExpiresMs((now) => (now === expiresMs ? undefined : now));
    }
    return isAdded;
  };
  return (
    <NewStorageEntryForm
      fields={newCookieFields}
      initialTexts={emptyCookie}
      fieldThatMayBeEmpty="domain"
      buttonLabel="Add Cookie"
      onAdd={addCookie}
    >
      <ExpiryDateField label="Expires in:" expiresMs={expiresMs} onChange={setExpiresMs} />
      <FormControlLabel
        label="Secure"
        labelPlacement="start"
        control={<Checkbox checked={isSecure} onChange={(_, on) => setIsSecure(on)} />}
      />
    </NewStorageEntryForm>
  );
}
