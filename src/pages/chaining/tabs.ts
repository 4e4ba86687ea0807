import { mdiAccountMultiple, mdiMagnify, mdiShieldSword, mdiSword, mdiTargetAccount } from "@mdi/js";
import { type ComponentType, createElement } from "react";
import { find, the } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { loadedView } from "../../widgets/common/loaded_view.tsx";
import { PageComes } from "../../widgets/common/states.tsx";

export interface ChainingTab {
  /** What the player's last tab is stored as: it stays the same whichever others are shown. */
  id: number;
  /** For the usage statistics. */
  screen: string;
  label: string;
  icon: string;
  /** A `loadedTab`. It brings its own `PageFrame`. */
  View: ComponentType;
  /** Without it the tab is always there. */
  isWanted?(): boolean;
}

const loadedTab = (load: () => Promise<{ default: ComponentType }>) => loadedView(load, createElement(PageComes));

/** The chaining section's tabs, from left to right. */
export const chainingTabs: readonly ChainingTab[] = [
  {
    id: 0,
    screen: "targets",
    label: "Targets",
    icon: mdiTargetAccount,
    View: loadedTab(() => {
      // The list is read while the page's file is on its way.
      find("TargetsProvider");
      return import("../targets/targets_page.tsx");
    }),
  },
  {
    id: 1,
    screen: "attacks",
    label: "Attacks",
    icon: mdiAccountMultiple,
    View: loadedTab(() => import("../targets/attacks_page.tsx")),
  },
  {
    id: 2,
    screen: "war",
    label: "War",
    icon: mdiShieldSword,
    View: loadedTab(() => import("../war/war_page.tsx")),
  },
  {
    id: 3,
    screen: "retals",
    label: "Retaliation",
    icon: mdiSword,
    View: loadedTab(() => import("../retals/retals_page.tsx")),
    isWanted: () => the("UserController").factionId !== 0 && the("SettingsProvider").retaliationSectionEnabled,
  },
  {
    id: 4,
    screen: "target_finder",
    label: "FFScouter",
    icon: mdiMagnify,
    View: loadedTab(() => import("../ffscouter/ffscouter_page.tsx")),
    isWanted: () =>
      platform().config.services.ffscouter !== undefined && the("SettingsProvider").targetFinderSectionEnabled,
  },
];
