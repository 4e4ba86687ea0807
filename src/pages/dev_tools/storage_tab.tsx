/*
 * Creates one `WebPageStorageState` for the page and hands it to each section, so that they share
 * the loaded data, the sort orders and the reload after a change. Two effects fill it: one reads
 * the saved sort orders, the other loads the data again whenever the page's URL changes.
 */
import { mdiClose, mdiDatabaseOffOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { CookiesSection } from "./cookies_section.tsx";
import { HttpAuthLoginsSection } from "./http_auth_logins_section.tsx";
import { StorageItemsSection } from "./storage_items_section.tsx";
import { CollapsibleSection } from "./storage_parts.tsx";
import { WebPageStorageState } from "./storage_state.ts";
import type { ToolTabProps } from "./tool_tab_props.ts";

/** Shows what the web page has stored in the browser. Reloads after each change and after a navigation. */
export const StorageTab = observer(({ page }: ToolTabProps) => {
  // Kept for the life of the component: a different `page` prop would not create a new state.
  const [state] = useState(() => new WebPageStorageState(page));
  // Read here only to restart the loading effect. `load` asks the engine for the URL itself.
  const { currentUrl } = page;
  useEffect(() => unawaited(state.loadSortOrders, "storage"), [state]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads after a navigation
  useEffect(() => unawaited(state.load, "storage"), [state, currentUrl]);
  // Stands below the hooks, because React needs the same hooks in the same order in each render.
  if (!page.controller) return <EmptyMessage icon={mdiDatabaseOffOutline} text="WebView not available." />;
  return (
    <div className="dt-storage">
      <CookiesSection state={state} />
      <StorageItemsSection state={state} kind="local" capitalizedKind="Local" />
      <StorageItemsSection state={state} kind="session" capitalizedKind="Session" />
      <HttpAuthLoginsSection state={state} />
      <CurrentSiteDiskUsageSection state={state} />
    </div>
  );
});

/**
 * `url` is undefined until a load has applied its first results, and null for a page such as
 * about:blank, whose URL isn't http(s). A usage of 0 is shown as 0, because `??` replaces only
 * null and undefined.
 */
const CurrentSiteDiskUsageSection = observer(({ state }: { state: WebPageStorageState }) => (
  <CollapsibleSection title="Web Storage Android">
    {state.url === undefined ? (
      <LoadingMessage />
    ) : state.url === null ? (
      <p className="dt-none">No URL found</p>
    ) : (
      <>
        <p className="dt-disk">
          Quota <b>{state.diskUsageAndQuota?.quota ?? "Loading..."}</b>
        </p>
        <p className="dt-disk">
          Usage <b>{state.diskUsageAndQuota?.usage ?? "Loading..."}</b>
          <IconButton
            icon={mdiClose}
            label="Clear what this site has stored"
            onTap={() => unawaited(state.deleteNonCookieData, "clear storage")}
          />
        </p>
      </>
    )}
  </CollapsibleSection>
));
