import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { Sheet, SheetTabs } from "../../widgets/common/sheet.tsx";
import { Loading } from "../../widgets/common/states.tsx";
import { useTabSwipe } from "../../widgets/common/use_tab_swipe.ts";
import "../../widgets/list_sheet/list_sheet.css";
import { FiltersTab } from "./filters_tab.tsx";
import { SmartScoreTab } from "./smart_score_tab.tsx";
import { SortingTab } from "./sorting_tab.tsx";

const tabs = [
  ["sorting", "Sorting"],
  ["score", "Smart Score"],
  ["filters", "Filters"],
] as const;
/** In the places that they are stored under. */
const names = tabs.map(([name]) => name);
const panes = { sorting: SortingTab, score: SmartScoreTab, filters: FiltersTab };

/** How the war roster is ordered, scored and filtered; it changes behind the open sheet. */
export const WarSettingsSheet = ({ open, onClose }: { open: boolean; onClose(): void }) => (
  <Sheet open={open} onClose={onClose} height="80%" label="Sorting, smart score and filters">
    <Tabs />
  </Sheet>
);

const Tabs = observer(() => {
  const { initialised, warSettings, changeSettings } = the("WarController");
  const [tab] = tabs[warSettings.lastSettingsTabIndex] ?? tabs[0];
  const show = (next: typeof tab) => changeSettings({ lastSettingsTabIndex: names.indexOf(next) });
  const swipe = useTabSwipe(names, tab, show);
  if (!initialised) return <Loading />;
  const Pane = panes[tab];
  return (
    <>
      <SheetTabs value={tab} tabs={tabs} onChange={show} />
      <div key={tab} className="ls-pane" {...swipe}>
        <Pane />
      </div>
    </>
  );
});
