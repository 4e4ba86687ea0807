import { mdiAccountMultiple, mdiMagnify, mdiShieldSword, mdiSword, mdiTargetAccount } from "@mdi/js";
import { type ComponentType, createElement } from "react";
import { find, the } from "../../config/registry.ts";
import { isFFScouterTabShown } from "../../providers/ffscouter/ffscouter_access.ts";
import { lazyView } from "../../widgets/common/lazy_view.tsx";
import { LoadingPage } from "../../widgets/common/status_messages.tsx";

export interface ChainingTab {
  /** Fixed id of the tab, stored to remember the last open tab. */
  id: number;
  /** Name in the usage statistics. */
  analyticsName: string;
  label: string;
  icon: string;
  /** Created by `createTabView`. Renders its own `PageFrame`. */
  View: ComponentType;
  /** Whether the tab is available. Undefined for tabs that always are. */
  isAvailable?(): boolean;
}

const createTabView = (load: () => Promise<{ default: ComponentType }>) => lazyView(load, createElement(LoadingPage));

/** Tabs of the chaining page from left to right. */
export const chainingTabs: readonly ChainingTab[] = [
  {
    id: 0,
    analyticsName: "targets",
    label: "Targets",
    icon: mdiTargetAccount,
    View: createTabView(() => {
      // Starts loading the targets while the page's code is being downloaded.
      find("TargetsProvider");
      return import("../targets/targets_page.tsx");
    }),
  },
  {
    id: 1,
    analyticsName: "attacks",
    label: "Attacks",
    icon: mdiAccountMultiple,
    View: createTabView(() => import("../targets/attacks_page.tsx")),
  },
  {
    id: 2,
    analyticsName: "war",
    label: "War",
    icon: mdiShieldSword,
    View: createTabView(() => import("../war/war_page.tsx")),
  },
  {
    id: 3,
    analyticsName: "retals",
    label: "Retaliation",
    icon: mdiSword,
    View: createTabView(() => import("../retals/retals_page.tsx")),
    isAvailable: () => the("UserController").factionId !== 0 && the("SettingsProvider").retaliationSectionEnabled,
  },
  {
    id: 4,
    analyticsName: "target_finder",
    label: "FFScouter",
    icon: mdiMagnify,
    View: createTabView(() => import("../ffscouter/ffscouter_page.tsx")),
    isAvailable: isFFScouterTabShown,
  },
];
