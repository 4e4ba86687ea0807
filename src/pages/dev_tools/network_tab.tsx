/*
 * Shows the files that a web page has loaded as a chart above a sortable table. `NetworkState`
 * holds the list, which decides what appears: a loading message for null, a message with a refresh
 * button for an empty list, otherwise chart and table. Both get the same sorted array, so bars and
 * rows follow the same order. A tap on a row opens a dialog with the file's details.
 */
import {
  mdiCodeBraces,
  mdiDownloadNetwork,
  mdiFileOutline,
  mdiFormatFont,
  mdiLanguageCss3,
  mdiLinkVariant,
  mdiNetworkOffOutline,
  mdiRefresh,
  mdiSwapHorizontal,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { PullToRefreshListener } from "../../widgets/common/pull_to_refresh.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { cutToRowLength } from "./expandable_text.tsx";
import { ResourceLoadTimesChart } from "./load_time_chart.tsx";
import { LoadedImage } from "./loaded_image.tsx";
import { NetworkState } from "./network_state.ts";
import { ResourceDetailsDialog } from "./resource_details.tsx";
import {
  formatMilliseconds,
  getFileNameHostAndImageType,
  getInitiatorColor,
  getInitiatorTypeOrOther,
  getResourceLoadMs,
  type Resource,
} from "./resources.ts";
import { SortHeader } from "./sort_header.tsx";
import type { ToolTabProps } from "./tool_tab_props.ts";

/**
 * Icons for files that aren't shown as images. The keys are compared with the result of
 * `getInitiatorTypeOrOther`, and a type without an entry here gets `mdiFileOutline`.
 */
const initiatorIcons: Record<string, string> = {
  script: mdiCodeBraces,
  css: mdiLanguageCss3,
  xmlhttprequest: mdiSwapHorizontal,
  link: mdiLinkVariant,
  fetch: mdiDownloadNetwork,
  font: mdiFormatFont,
};

/**
 * The first string of each pair is also a key of the sort functions in `NetworkState`, so a new
 * column needs an entry in both places.
 */
const columnNamesAndLabels = [
  ["name", "Name"],
  ["type", "Type"],
  ["start", "Start"],
  ["time", "Time"],
] as const;

/** Lists the files that the web page has loaded, with their load times. */
export const NetworkTab = observer(({ page }: ToolTabProps) => {
  // The state is created once per mount and keeps the page it was given. `DevToolsMainPage` uses
  // the controller's id as the key of the tab, so a new controller gets a new state.
  const [state] = useState(() => new NetworkState(page));
  // Holds the resource instead of its index, so that sorting or a refresh doesn't switch the open
  // dialog to another file.
  const [opened, setOpened] = useState<Resource | null>(null);
  const scrollerRef = useRef<HTMLDivElement>(null);
  // Loads the saved sort before the files, so the first table already has its final order. The
  // method can be passed without its object because `NetworkState` binds its actions.
  useEffect(() => unawaited(state.loadSortAndResources, "network"), [state]);

  // Stands below the hooks, because React needs the same hook calls at each render.
  if (!page.controller) return <EmptyMessage icon={mdiNetworkOffOutline} text="WebView not available." />;
  // Null only until the first load ends. A refresh replaces the list without clearing it first, so
  // the old rows stay visible meanwhile.
  if (!state.resources) return <LoadingMessage />;
  // A failed load also ends in an empty list, so this message and its button appear then too.
  if (state.resources.length === 0) {
    return (
      <EmptyMessage icon={mdiNetworkOffOutline} text="No network activity recorded yet.">
        <Button startIcon={<Icon path={mdiRefresh} />} onClick={() => unawaited(state.loadResources, "network")}>
          Refresh
        </Button>
      </EmptyMessage>
    );
  }
  const { sortedResources } = state;
  return (
    <div className="dt-network">
      <ResourceLoadTimesChart resources={sortedResources} />
      <SortHeader sort={state.tableSort} columns={columnNamesAndLabels} />
      <div className="dt-scroll" ref={scrollerRef}>
        <PullToRefreshListener
          scrollerRef={scrollerRef}
          startRefresh={() => unawaited(state.loadResources, "network")}
        />
        {sortedResources.map((resource, index) => (
          <ResourceRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a web page may load the same file several times
            key={`${resource.name} ${index}`}
            resource={resource}
            page={page}
            open={() => setOpened(resource)}
          />
        ))}
      </div>
      {opened && <ResourceDetailsDialog resource={opened} page={page} onClose={() => setOpened(null)} />}
    </div>
  );
});

function ResourceRow({ resource, page, open }: { resource: Resource; page: ToolTabProps["page"]; open(): void }) {
  const file = getFileNameHostAndImageType(resource);
  // A file whose URL can't be split into name and host gets no row, although the chart still has a
  // bar for it.
  if (!file) return null;
  return (
    <button type="button" className="k-tap dt-row" onClick={open}>
      <span className="dt-file">
        {file.imageType ? (
          <LoadedImage page={page} url={resource.name!} mimeType={file.imageType} />
        ) : (
          <Icon path={initiatorIcons[getInitiatorTypeOrOther(resource)] ?? mdiFileOutline} className="k-quiet" />
        )}
        <span className="k-grow">
          <b className="k-clamp">{cutToRowLength(file.fileName)}</b>
          <span className="k-cut k-t12 k-quiet">{file.host}</span>
        </span>
      </span>
      <span className="dt-type">
        <i style={{ background: getInitiatorColor(resource) }} />
        <span className="k-cut">{getInitiatorTypeOrOther(resource)}</span>
      </span>
      <span>{formatMilliseconds(resource.startTime ?? 0)}</span>
      <b>{formatMilliseconds(getResourceLoadMs(resource))}</b>
    </button>
  );
}
