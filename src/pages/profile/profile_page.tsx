import "./profile.css";
import { mdiCog } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { hasPage } from "../../config/pages.ts";
import { find, the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Card } from "../../widgets/common/card.tsx";
import { FaultCard } from "../../widgets/common/faults.tsx";
import { Guard } from "../../widgets/common/guard.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PullToRefresh } from "../../widgets/common/pull_to_refresh.tsx";
import { type ShowCase, startShowCases } from "../../widgets/common/show_cases.ts";
import { Ghost, Problem } from "../../widgets/common/states.tsx";
import { ZctClock } from "../../widgets/common/zct_clock.tsx";
import type { CardProps } from "./cards/card_props.ts";
import { cardNames, cardOf } from "./cards/cards.ts";
import { HeaderStrip } from "./cards/header_strip.tsx";
import { inColumns } from "./columns.ts";
import { ProfileFab } from "./profile_fab.tsx";
import { ProfilePageState } from "./profile_page_state.ts";
import { statsHistory } from "./stats_chart_download.ts";

const title = "Did you know?";
const tour: readonly ShowCase[] = [
  {
    id: "profile_bars",
    target: "#profile-bars",
    title,
    text: "Tap any of the bars to launch a browser straight to the gym, crimes or items sections!",
  },
  {
    id: "profile_clock",
    target: ".p-page .k-sunk",
    title,
    text: "This clock shows the game's own time. It turns orange while the game holds an event!",
  },
  {
    id: "profile_kuvoBrowserButton",
    target: ".p-page [aria-label='Browser']",
    title,
    text: "Tap here to go back to the browser as you left it!",
  },
];
const tourDelayMs = 1000;

/** The app's home section. Each player gets a dashboard of their own: nothing of a former one may stay. */
const ProfilePage = observer(() => <Dashboard key={the("UserController").playerId} />);

const Dashboard = observer(() => {
  const [page] = useState(() => new ProfilePageState(cardNames));
  const scroll = useRef<HTMLDivElement>(null);
  useLife(page);
  const { loaded, goodData, launchBrowser } = page;
  const { hideProfileFab } = the("SettingsProvider");
  const browser = find("WebViewProvider");
  const isCovered = browser?.browserShowInForeground && !browser.webViewSplitActive;
  const isShown = goodData && !isCovered && the("DrawerPageState").section === "profile";
  useEffect(() => {
    if (!isShown) return;
    const timer = window.setTimeout(() => startShowCases(tour), tourDelayMs);
    return () => window.clearTimeout(timer);
  }, [isShown]);
  const refresh = () => (goodData ? page.resetApiTimer({ initCall: true }) : unawaited(page.fetchApi(), "dashboard"));

  return (
    <div className="p-page">
      <PageFrame
        title="Profile"
        scrollRef={scroll}
        actions={
          <>
            <ZctClock />
            {hasPage("ProfileOptionsPage") && (
              <IconButton
                path={mdiCog}
                label="Profile options"
                onTap={() => unawaited(page.openOptions(page.answer(statsHistory)?.chart ?? null), "profile options")}
              />
            )}
          </>
        }
      >
        <PullToRefresh scroll={scroll} onRefresh={refresh} />
        {!loaded ? <Fetching page={page} /> : goodData ? <Cards page={page} /> : <Failed page={page} />}
      </PageFrame>
      {!hideProfileFab && <ProfileFab launch={launchBrowser} />}
    </div>
  );
});

/** The page reads the game only while it is in front. */
function useLife(page: ProfilePageState) {
  const isInFront = the("DrawerPageState").section === "profile";
  const wasInFront = useRef(true);

  useEffect(() => {
    page.initState();
    analytics.screen("profile");
    return page.dispose;
  }, [page]);

  useEffect(() => {
    if (isInFront && !wasInFront.current) page.resetApiTimer({ initCall: true });
    if (!isInFront) page.pause();
    wasInFront.current = isInFront;
    const follow = () => {
      if (document.hidden) page.pause();
      else if (isInFront) page.resetApiTimer();
    };
    document.addEventListener("visibilitychange", follow);
    return () => document.removeEventListener("visibilitychange", follow);
  }, [page, isInFront]);
}

interface ColumnsProps {
  order: readonly string[];
  /** Above the first card. */
  top: ReactNode;
  card(name: string): ReactNode;
}

const Columns = ({ order, top, card }: ColumnsProps) => (
  <div className="p-cards">
    {inColumns(order).map((names, column) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: always the same three
      <div key={column}>
        {column === 0 && top}
        {names.map(card)}
      </div>
    ))}
  </div>
);

const Cards = observer(({ page }: CardProps) => (
  <Columns
    order={the("SettingsProvider").profileSectionOrder}
    top={<HeaderStrip page={page} />}
    card={(name) => {
      const { View } = cardOf(name) ?? {};
      return (
        View && (
          <Guard key={name} name={name} fallback={(fault) => <FaultCard fault={fault} name={name} />}>
            <View page={page} />
          </Guard>
        )
      );
    }}
  />
));

/** The shape of what comes. The player's shortcuts need nothing from the game. */
const Fetching = observer(({ page }: CardProps) => {
  const { profileSectionOrder } = the("SettingsProvider");
  return (
    <Columns
      order={profileSectionOrder.length > 0 ? profileSectionOrder : cardNames}
      top={
        <p className="p-fetching k-quiet" role="status">
          Fetching data...
        </p>
      }
      card={(name) => {
        const card = cardOf(name);
        if (!card || card.isShown?.() === false) return null;
        if (card.rows === 0) return <card.View key={name} page={page} />;
        return (
          <div key={name} className={`p-ghost ${card.tall ? "tall" : ""}`}>
            <Card title={name}>
              <Ghost rows={card.rows} />
            </Card>
          </div>
        );
      }}
    />
  );
});

const Failed = observer(({ page }: CardProps) => (
  <Problem text={`There was an error: ${page.error.zendraErrorDetails}`}>
    <Button variant="contained" onClick={() => unawaited(page.fetchApi(), "dashboard")}>
      Try again
    </Button>
  </Problem>
));

export default ProfilePage;
