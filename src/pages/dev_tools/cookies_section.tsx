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
import { Loading } from "../../widgets/common/states.tsx";
import { SortHeader } from "./sort_header.tsx";
import { EditDialog, EntryDialog, EntryRow, Expiry, Fold, NewEntry } from "./storage_parts.tsx";
import type { StorageState } from "./storage_state.ts";

const lockText = "HttpOnly cookies cannot be deleted individually";

export const CookiesSection = observer(({ state }: { state: StorageState }) => (
  <Fold title="Cookies">{state.cookies ? <Cookies state={state} cookies={state.cookies} /> : <Loading />}</Fold>
));

const Cookies = observer(({ state, cookies }: { state: StorageState; cookies: readonly Cookie[] }) => {
  const [opened, setOpened] = useState<{ cookie: Cookie; isEdited: boolean } | null>(null);
  // What a slow line ends late may be about another one than the player sees now.
  const close = () => setOpened((now) => (now === opened ? null : now));
  const remove = (cookie: Cookie) => state.deleteCookies([cookie]);
  return (
    <>
      <SortHeader
        sort={state.cookieSort}
        columns={[
          ["name", "Name"],
          ["value", "Value"],
        ]}
        end="Del"
      />
      {cookies.length === 0 && <p className="dt-none">No cookies for this domain.</p>}
      {state.cookieSort.sorted(cookies).map((cookie) => (
        <EntryRow
          key={`${cookie.name} ${cookie.domain} ${cookie.path} ${cookie.partition?.topLevelSite}`}
          cells={[cookie.name, cookie.value]}
          onOpen={() => setOpened({ cookie, isEdited: false })}
        >
          {cookie.httpOnly ? (
            <span role="img" aria-label={lockText} title={lockText} className="k-quiet">
              <Icon path={mdiLock} />
            </span>
          ) : (
            <IconButton
              path={mdiDeleteOutline}
              color="var(--red)"
              label={`Delete ${cookie.name}`}
              onTap={() => unawaited(remove(cookie), "delete cookie")}
            />
          )}
        </EntryRow>
      ))}
      <NewCookie state={state} />
      <Button
        fullWidth
        color="error"
        disabled={cookies.length === 0}
        onClick={() => unawaited(state.deleteCookies(cookies), "clear cookies")}
      >
        Clear all cookies for this domain
      </Button>
      {opened && !opened.isEdited && (
        <EntryDialog
          title={opened.cookie.name}
          value={opened.cookie.value}
          expiresMs={opened.cookie.expiresMs}
          onEdit={() => setOpened({ ...opened, isEdited: true })}
          onDelete={opened.cookie.httpOnly ? undefined : () => remove(opened.cookie)}
          onClose={close}
        />
      )}
      {opened?.isEdited && <EditCookie state={state} cookie={opened.cookie} onClose={close} />}
    </>
  );
});

function EditCookie({ state, cookie, onClose }: { state: StorageState; cookie: Cookie; onClose(): void }) {
  const [expiresMs, setExpiresMs] = useState(cookie.expiresMs);
  const chosen = useRef(expiresMs);
  const choose = (date: number | undefined) => {
    chosen.current = date;
    setExpiresMs(date);
  };
  // The player may have chosen another date since.
  const save = async (value: string) =>
    (await state.editCookie(cookie, { value, expiresMs })) && chosen.current === expiresMs;
  return (
    <EditDialog name={cookie.name} value={cookie.value} onSave={save} onClose={onClose}>
      <Expiry label="Expires Date" value={expiresMs} onChange={choose} />
    </EditDialog>
  );
}

const blank = { name: "", value: "", domain: "", path: "/" };
const fields = [
  ["name", "Cookie Name"],
  ["value", "Cookie Value"],
  ["domain", "Cookie Domain"],
  ["path", "Cookie Path"],
] as const;

function NewCookie({ state }: { state: StorageState }) {
  const [isSecure, setIsSecure] = useState(false);
  const [expiresMs, setExpiresMs] = useState<number>();
  const add = async ({ domain, ...texts }: typeof blank) => {
    const isAdded = await state.addCookie({ ...texts, domain: domain || undefined, secure: isSecure, expiresMs });
    if (isAdded) {
      // The next one may be begun by now.
      setIsSecure((now) => now !== isSecure && now);
      setExpiresMs((now) => (now === expiresMs ? undefined : now));
    }
    return isAdded;
  };
  return (
    <NewEntry fields={fields} first={blank} optional="domain" label="Add Cookie" onAdd={add}>
      <Expiry label="Expires in:" value={expiresMs} onChange={setExpiresMs} />
      <FormControlLabel
        label="Secure"
        labelPlacement="start"
        control={<Checkbox checked={isSecure} onChange={(_, on) => setIsSecure(on)} />}
      />
    </NewEntry>
  );
}
