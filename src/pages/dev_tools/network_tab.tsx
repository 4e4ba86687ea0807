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
import { PullToRefresh } from "../../widgets/common/pull_to_refresh.tsx";
import { Empty, Loading } from "../../widgets/common/states.tsx";
import { LoadedPicture } from "./loaded_picture.tsx";
import { NetworkChart } from "./network_chart.tsx";
import { NetworkState } from "./network_state.ts";
import { beginningOf } from "./page_text.tsx";
import { ResourceDetails } from "./resource_details.tsx";
import { colorOf, fileOf, formatMilliseconds, type Resource, timeOf, typeOf } from "./resources.ts";
import { SortHeader } from "./sort_header.tsx";
import type { ToolTab } from "./tool_tab.ts";

const icons: Record<string, string> = {
  script: mdiCodeBraces,
  css: mdiLanguageCss3,
  xmlhttprequest: mdiSwapHorizontal,
  link: mdiLinkVariant,
  fetch: mdiDownloadNetwork,
  font: mdiFormatFont,
};

const columns = [
  ["name", "Name"],
  ["type", "Type"],
  ["start", "Start"],
  ["time", "Time"],
] as const;

/** What the page has loaded, and how long that took. */
export const NetworkTab = observer(({ page }: ToolTab) => {
  const [state] = useState(() => new NetworkState(page));
  const [opened, setOpened] = useState<Resource | null>(null);
  const scroll = useRef<HTMLDivElement>(null);
  useEffect(() => unawaited(state.start, "network"), [state]);

  if (!page.controller) return <Empty icon={mdiNetworkOffOutline} text="WebView not available." />;
  if (!state.resources) return <Loading />;
  if (state.resources.length === 0) {
    return (
      <Empty icon={mdiNetworkOffOutline} text="No network activity recorded yet.">
        <Button startIcon={<Icon path={mdiRefresh} />} onClick={() => unawaited(state.load, "network")}>
          Refresh
        </Button>
      </Empty>
    );
  }
  const { sorted } = state;
  return (
    <div className="dt-network">
      <NetworkChart resources={sorted} />
      <SortHeader sort={state.sort} columns={columns} />
      <div className="dt-scroll" ref={scroll}>
        <PullToRefresh scroll={scroll} onRefresh={() => unawaited(state.load, "network")} />
        {sorted.map((resource, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a page may load a file twice, even at the same moment
          <Row key={`${resource.name} ${place}`} resource={resource} page={page} open={() => setOpened(resource)} />
        ))}
      </div>
      {opened && <ResourceDetails resource={opened} page={page} onClose={() => setOpened(null)} />}
    </div>
  );
});

function Row({ resource, page, open }: { resource: Resource; page: ToolTab["page"]; open(): void }) {
  const file = fileOf(resource);
  if (!file) return null;
  return (
    <button type="button" className="k-tap dt-row" onClick={open}>
      <span className="dt-file">
        {file.type ? (
          <LoadedPicture page={page} url={resource.name!} type={file.type} />
        ) : (
          <Icon path={icons[typeOf(resource)] ?? mdiFileOutline} className="k-quiet" />
        )}
        <span className="k-grow">
          <b className="k-clamp">{beginningOf(file.file)}</b>
          <span className="k-cut k-t12 k-quiet">{file.host}</span>
        </span>
      </span>
      <span className="dt-type">
        <i style={{ background: colorOf(resource) }} />
        <span className="k-cut">{typeOf(resource)}</span>
      </span>
      <span>{formatMilliseconds(resource.startTime ?? 0)}</span>
      <b>{formatMilliseconds(timeOf(resource))}</b>
    </button>
  );
}
