import "./profile.css";
import { mdiCog } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type CSSProperties, type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { layoutPart } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Card } from "../../widgets/common/card.tsx";
import { FaultCard } from "../../widgets/common/faults.tsx";
import { Guard } from "../../widgets/common/guard.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PullToRefresh } from "../../widgets/common/pull_to_refresh.tsx";
import { type ShowCase, startShowCases } from "../../widgets/common/show_cases.ts";
import { Ghost, Problem, TryAgain } from "../../widgets/common/states.tsx";
import { useIsSeen } from "../../widgets/common/use_is_seen.ts";
import { ZctClock } from "../../widgets/common/zct_clock.tsx";
import { keepRooms, knownRooms } from "./card_rooms.ts";
import type { CardProps } from "./cards/card_props.ts";
import { cardNames, cardOf } from "./cards/cards.ts";
import { HeaderStrip } from "./cards/header_strip.tsx";
import { columnsIn, inColumns } from "./columns.ts";
import { GamePages } from "./game_pages.tsx";
import { Outage, useOutage } from "./outage.tsx";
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
  const { settled, goodData, launchBrowser } = page;
  const { hideProfileFab } = the("SettingsProvider");
  const isSeen = useIsSeen("profile");
  const isShown = settled && goodData && isSeen;
  useEffect(() => {
    if (!isShown) return;
    const timer = window.setTimeout(() => startShowCases(tour), tourDelayMs);
    return () => window.clearTimeout(timer);
  }, [isShown]);
  const outage = useOutage(page, isSeen);

  return (
    <div className={`p-page ${outage ? "p-old" : ""}`}>
      <PageFrame
        title="Profile"
        scrollRef={scroll}
        actions={
          <>
            {!hideProfileFab && <GamePages launch={launchBrowser} />}
            <ZctClock />
            <IconButton
              path={mdiCog}
              label="Profile options"
              word="Options"
              onTap={() => unawaited(page.openOptions(page.answer(statsHistory)?.chart ?? null), "profile options")}
            />
          </>
        }
        fixed={outage && isSeen && <Outage page={page} reason={outage} />}
      >
        <PullToRefresh scroll={scroll} onRefresh={page.refresh} />
        <Cards page={page} />
      </PageFrame>
    </div>
  );
});

/** The page reads the game only while it is in front. */
function useLife(page: ProfilePageState) {
  const isInFront = the("DrawerPageState").section === "profile";
  const wasInFront = useRef(true);
  const { goodData } = page;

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

  useEffect(() => {
    // Opened behind another page, its first good reading is enough until the player looks at it.
    if (goodData && document.hidden) page.pause();
  }, [page, goodData]);
}

/** What stands above the columns at the desk; on a phone it is a card like the others. */
const wide = "Shortcuts";

const Cards = observer(({ page }: CardProps) => {
  const box = useRef<HTMLDivElement>(null);
  const known = useColumnCount(box);
  const count = known ?? 1;
  const { profileSectionOrder, showHeaderWallet, showHeaderIcons } = the("SettingsProvider");
  const { loaded, goodData, settled } = page;
  const hasFailed = loaded && !goodData;
  const order = (profileSectionOrder.length > 0 ? profileSectionOrder : cardNames).filter(
    (name) => cardOf(name) && cardOf(name)?.isShown?.() !== false,
  );
  const isWide = count > 1;
  const names = isWide ? order.filter((name) => name !== wide) : order;
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each order: what the cards show later moves none
  const columns = useMemo(() => inColumns(names, count, (name) => cardOf(name)?.height?.() ?? 0), [count, `${names}`]);
  const rooms = useRooms(page, box, known);
  const card = (name: string) => <Slot key={name} name={name} page={page} room={rooms[name]} />;
  return (
    <div ref={box} className={`p-cards ${isWide ? "wide" : ""}`}>
      {known && (
        <>
          {!hasFailed &&
            (settled ? (
              <HeaderStrip page={page} />
            ) : (
              <p
                className={showHeaderWallet || showHeaderIcons ? "p-fetching k-quiet" : "k-heard"}
                style={{ minHeight: rooms.Header }}
                role="status"
              >
                Fetching data...
              </p>
            ))}
          {(isWide || hasFailed) && order.includes(wide) && card(wide)}
          {hasFailed ? (
            <Failed page={page} />
          ) : (
            <div className="p-columns" style={{ "--columns": count } as CSSProperties}>
              {columns.map((column, place) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a column is nothing but its place
                <div key={place}>{column.map(card)}</div>
              ))}
            </div>
          )}
        </>
      )}
    </div>
  );
});

/** Follows the page's width, also when the drawer docks; null until it is known. */
function useColumnCount(box: RefObject<HTMLElement | null>): number | null {
  const [count, setCount] = useState<number | null>(null);
  useLayoutEffect(() => {
    const element = box.current!;
    // While another section is in front it has none.
    const measure = () => element.offsetWidth > 0 && setCount(columnsIn(element.offsetWidth));
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [box]);
  return count;
}

/** The room that each card gets while what belongs into it is still on its way. */
function useRooms(
  { complete, goodData }: CardProps["page"],
  box: RefObject<HTMLElement | null>,
  columns: number | null,
) {
  useEffect(() => {
    if (!complete || !goodData || !columns) return;
    const keep = () => {
      if (document.hidden && box.current?.offsetWidth) keepRooms(columns, box.current);
    };
    document.addEventListener("visibilitychange", keep);
    return () => document.removeEventListener("visibilitychange", keep);
  }, [complete, goodData, columns, box]);
  return useMemo(() => (columns ? knownRooms(columns) : {}), [columns]);
}

/** A card's place: its shape until the page has settled. The player's shortcuts need nothing from the game. */
const Slot = observer(({ name, page, room }: CardProps & { name: string; room?: number }) => {
  const { View, height, isLate } = cardOf(name)!;
  const isReady = page.settled || !height;
  const usual = room ?? height?.() ?? 0;
  const reserved = room ?? `${usual / 16}rem`;
  return (
    <>
      {!isReady && (
        <div className="p-ghost" style={{ height: reserved }}>
          <Card title={name}>
            <Ghost rows={Math.max(1, Math.floor((usual - 40) / 44))} />
          </Card>
        </div>
      )}
      {(page.goodData || !height) && (
        <div
          className="p-slot"
          {...layoutPart("movingItem")}
          data-card={name}
          hidden={!isReady}
          style={{ minHeight: isLate && !page.complete ? reserved : undefined }}
        >
          <Guard name={name} fallback={(fault) => <FaultCard fault={fault} name={name} />}>
            <View page={page} />
          </Guard>
        </div>
      )}
    </>
  );
});

const Failed = observer(({ page }: CardProps) => (
  <Problem text={`There was an error: ${page.error.zendraErrorDetails}`}>
    <TryAgain run={() => page.fetchApi()} what="dashboard" />
  </Problem>
));

export default ProfilePage;
