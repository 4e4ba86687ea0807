import { observer } from "mobx-react-lite";
import { type CSSProperties, useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IsChosenTab } from "../../widgets/chaining/in_front.ts";
import { AnimatedIndexedStack } from "../../widgets/common/animated_indexed_stack.tsx";
import { BounceTabBar } from "../../widgets/common/bounce_tab_bar.tsx";
import { FaultPage } from "../../widgets/common/faults.tsx";
import { Guard } from "../../widgets/common/guard.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { Loading } from "../../widgets/common/states.tsx";
import { type ChainingTab, chainingTabs } from "./tabs.ts";

interface Asked {
  /** A notification leads to this tab, named as in the usage statistics. Each is an object of its own. */
  asked?: { tab: string };
}

export default function ChainingPage({ asked }: Asked) {
  return <ChainingTabs tabs={chainingTabs} asked={asked} />;
}

/** Begins with the player's last tab. Each is made when it is first opened, and stays alive. */
export const ChainingTabs = observer(({ tabs, asked }: { tabs: readonly ChainingTab[] } & Asked) => {
  const { appBarTop } = the("SettingsProvider");
  const [chosen, setChosen] = useState<number | null>(null);
  const [opened, setOpened] = useState<readonly number[]>([]);
  const wanted = tabs.filter(({ isWanted }) => isWanted?.() ?? true);
  // The chosen one may be gone: its neighbour is better than nothing.
  const index = Math.max(
    0,
    wanted.findLastIndex(({ id }) => id <= (chosen ?? 0)),
  );
  const current = wanted[index];

  useEffect(() => {
    const begin = (last: number) => setChosen((now) => now ?? last);
    unawaited(prefs.getChainingCurrentPage().then(begin), "last chaining tab");
  }, []);
  useEffect(() => {
    const tab = tabs.find(({ screen }) => screen === asked?.tab);
    if (tab) setChosen(tab.id);
  }, [tabs, asked]);
  useEffect(() => {
    if (chosen === null || !current) return;
    analytics.screen(current.screen);
    setOpened((before) => (before.includes(current.id) ? before : [...before, current.id]));
  }, [chosen, current]);

  if (chosen === null) return <Loading />;
  const choose = (place: number) => {
    const { id } = wanted[place]!;
    setChosen(id);
    unawaited(prefs.setChainingCurrentPage(id), "last chaining tab");
  };
  // The tab bar keeps off the edge on its side, so the pages needn't.
  const inset = { [appBarTop ? "--inset-bottom" : "--inset-top"]: "0px" } as CSSProperties;
  return (
    <div style={{ height: "100%", display: "flex", flexDirection: appBarTop ? "column" : "column-reverse" }}>
      <div style={{ flex: 1, minHeight: 0, position: "relative", ...inset }}>
        <AnimatedIndexedStack index={index}>
          {wanted.map(({ id, screen, View }) => ({
            key: String(id),
            view: opened.includes(id) && (
              <IsChosenTab value={id === current?.id}>
                <Guard name={`${screen} tab`} fallback={(fault) => <FaultPage fault={fault} />}>
                  <View />
                </Guard>
              </IsChosenTab>
            ),
          }))}
        </AnimatedIndexedStack>
      </div>
      <BounceTabBar
        items={wanted.map(({ label, icon }) => ({ label, view: <Icon path={icon} /> }))}
        index={index}
        atTop={!appBarTop}
        onTabChanged={choose}
      />
    </div>
  );
});
