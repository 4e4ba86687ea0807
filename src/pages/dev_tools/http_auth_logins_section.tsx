/*
 * Shows the saved logins that `WebPageStorageState` holds, in one table for each host. The tables
 * share a single sort setting, so a change of the sort applies to all hosts. Rows show a fixed row
 * of dots, which doesn't reveal the password's length, and opening a row shows the password in a
 * dialog. The button in a row and "Clear all" call the same delete method, with one login or with
 * the whole list.
 */
import { mdiDeleteOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { HttpAuthLogin } from "../../platform/web_views.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { SortHeader } from "./sort_header.tsx";
import { CollapsibleSection, StorageEntryRow } from "./storage_parts.tsx";
import type { WebPageStorageState } from "./storage_state.ts";

/** Lists stored HTTP authentication logins by site. A password is shown only after a tap on its row. */
export const HttpAuthLoginsSection = observer(({ state }: { state: WebPageStorageState }) => {
  // Keeps the login itself instead of its place in the list, so an open dialog still shows the
  // same login when the list is sorted or changes.
  const [opened, setOpened] = useState<HttpAuthLogin | null>(null);
  // Null means that the list is still loading, and an empty list that nothing is saved; neither
  // has groups or the "Clear all" button. Hosts appear in the order of their first login: logins
  // for hosts a, b and a give two groups, first a with two rows, then b with one.
  const { httpAuthLoginsOfAllSites } = state;
  const closeDialog = () => setOpened(null);
  return (
    <CollapsibleSection title="Http Auth Credentials">
      {!httpAuthLoginsOfAllSites && <LoadingMessage />}
      {httpAuthLoginsOfAllSites?.length === 0 && <p className="dt-none">No credentials saved.</p>}
      {[...Map.groupBy(httpAuthLoginsOfAllSites ?? [], ({ host }) => host)].map(([host, siteLogins]) => (
        <div key={host}>
          <b className="dt-space">Protection Space: {host}</b>
          <SortHeader
            sort={state.httpAuthTableSort}
            columns={[
              ["username", "Username"],
              ["password", "Password"],
            ]}
            rowButtonsHeading="Del"
          />
          {state.httpAuthTableSort.sortRows(siteLogins).map((login) => (
            <StorageEntryRow key={login.realm} cellTexts={[login.user, "••••••••"]} onOpen={() => setOpened(login)}>
              <IconButton
                icon={mdiDeleteOutline}
                color="var(--red)"
                label={`Delete ${login.user}`}
                onTap={() => unawaited(state.deleteGivenHttpAuthLogins([login]), "forget login")}
              />
            </StorageEntryRow>
          ))}
        </div>
      ))}
      {httpAuthLoginsOfAllSites && httpAuthLoginsOfAllSites.length > 0 && (
        <Button
          fullWidth
          color="error"
          onClick={() => unawaited(state.deleteGivenHttpAuthLogins(httpAuthLoginsOfAllSites), "forget logins")}
        >
          Clear all
        </Button>
      )}
      {opened && (
        <KuvoDialog
          title={<span className="k-clamp">{opened.user || "Credential"}</span>}
          onClose={closeDialog}
          actions={<Button onClick={closeDialog}>Close</Button>}
        >
          <p className="dt-value">Password: {opened.password}</p>
        </KuvoDialog>
      )}
    </CollapsibleSection>
  );
});
