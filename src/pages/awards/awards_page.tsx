import "./awards.css";
import {
  mdiAccountGroup,
  mdiAirplane,
  mdiCannabis,
  mdiChartBar,
  mdiCrosshairs,
  mdiDumbbell,
  mdiFilterVariant,
  mdiFingerprint,
  mdiFlagCheckered,
  mdiHospitalBox,
  mdiInformationOutline,
  mdiMedal,
  mdiPaperRoll,
  mdiPiggyBank,
  mdiSchool,
  mdiSelectAll,
  mdiSortVariant,
  mdiTimerSand,
  mdiTrophyOutline,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { awardsSortName, awardsSortTypes } from "../../models/awards/awards_sort.ts";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { openLink } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { Empty, Loading, Problem, Stale, TryAgain } from "../../widgets/common/states.tsx";
import { useIsSeen } from "../../widgets/common/use_is_seen.ts";
import { useRetries } from "../../widgets/common/use_retries.ts";
import { FilterBar } from "../../widgets/list_sheet/filter_bar.tsx";
import { Pick } from "../../widgets/list_sheet/pick.tsx";
import { AwardCard } from "./award_card.tsx";
import { AwardProgress, OvikMark, tell } from "./award_progress.tsx";
import { AwardsState } from "./awards_state.ts";
import { PinButton } from "./pin_button.tsx";

const icons: Record<string, string> = {
  crimes: mdiFingerprint,
  drugs: mdiCannabis,
  attacks: mdiCrosshairs,
  faction: mdiAccountGroup,
  items: mdiPaperRoll,
  travel: mdiAirplane,
  work: mdiSchool,
  gym: mdiDumbbell,
  money: mdiPiggyBank,
  competitions: mdiTrophyOutline,
  commitment: mdiTimerSand,
  miscellaneous: mdiFlagCheckered,
  hospital: mdiHospitalBox,
};

interface Props {
  state: AwardsState;
}

/** The player's honors and medals, as the community site knows them. */
const AwardsPage = observer(() => (
  // Each player agrees for themselves, and sees nobody else's.
  <Awards key={the("UserController").playerId} />
));
export default AwardsPage;

const Awards = observer(() => {
  const [state] = useState(() => new AwardsState());
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isSeen = useIsSeen("awards");
  useEffect(() => {
    if (!isSeen) return;
    analytics.screen("awards");
    unawaited(state.open(), "awards");
  }, [isSeen, state]);
  const { fault, isAllowed } = state;
  useRetries(isSeen && fault === "site", state.load);
  // Whom the site has begun to refuse learns what to do there: older figures would hide it.
  const isLoaded = state.isLoaded && fault !== "user";
  return (
    <PageFrame
      title="Awards"
      scrollRef={setScroller}
      actions={
        <>
          <OvikMark />
          {isLoaded && <Actions state={state} />}
        </>
      }
      fixed={isLoaded && fault && <Stale text="Ovik doesn't answer: the figures may be older." />}
      foot={isLoaded && <Filter state={state} />}
    >
      {isLoaded ? (
        scroller && <List state={state} scroller={scroller} />
      ) : isAllowed === false ? (
        <Consent state={state} />
      ) : fault ? (
        <Fault state={state} />
      ) : (
        <Loading text="Calling Ovik..." />
      )}
    </PageFrame>
  );
});

const Consent = ({ state }: Props) => (
  <Empty
    icon={mdiMedal}
    text="Your awards come from Ovik, a community site outside the game. It gets your API key to tell how far you are."
  >
    <Button variant="contained" onClick={() => unawaited(state.allow(), "awards")}>
      Show my awards
    </Button>
  </Empty>
);

const Fault = observer(({ state }: Props) => {
  const again = <TryAgain run={state.load} what="awards" />;
  if (state.fault === "off") return <Empty icon={mdiMedal} text="The awards' site isn't configured for this app." />;
  if (state.fault === "site") {
    return (
      <Problem title="There was an error contacting with Ovik!" text="Please try again later.">
        <p>If this problem reoccurs, please let us know!</p>
        {again}
      </Problem>
    );
  }
  const site = platform().config.services.ovik ?? "";
  return (
    <Problem
      title="There was an error with Ovik!"
      text="Please make sure you have a valid account with Ovik in order to use this section."
    >
      <p>
        Don't have one? Have you changed your API key recently? Login with Ovik and then reload this section! Otherwise,
        there might be a problem signing in with Ovik, please try again later!
      </p>
      <span className="k-row">
        <Button variant="outlined" onClick={() => openLink(`${site}/`)}>
          Open Ovik
        </Button>
        {again}
      </span>
    </Problem>
  );
});

const Actions = observer(({ state }: Props) => {
  const { sort, sortBy, graph } = state;
  return (
    <>
      {graph.length > 0 && (
        <IconButton
          path={mdiChartBar}
          label="Graph of how rare awards are"
          word="Graph"
          onTap={() => unawaited(the("Navigation").open("AwardsGraphs", { entries: state.graph }), "awards graph")}
        />
      )}
      <MenuButton
        path={mdiSortVariant}
        label="Sort awards"
        word="Sort"
        actions={awardsSortTypes.map((type) => ({
          label: awardsSortName(type),
          isChosen: type === sort,
          run: () => sortBy(type),
        }))}
      />
    </>
  );
});

const List = observer(({ state, scroller }: Props & { scroller: HTMLElement }) => {
  const { shown, showAll, showAchieved } = state;
  return (
    <>
      <Score state={state} />
      <Pinned />
      <h2 className="aw-title">AWARDS LIST</h2>
      <CardGrid scroller={scroller} items={shown} idOf={({ group, id }) => `${group} ${id}`}>
        {(award) => <AwardCard award={award} />}
      </CardGrid>
      {shown.length === 0 && (
        <Empty icon={mdiFilterVariant} text="Your filter leaves no award.">
          <Button
            onClick={() => {
              showAll(true);
              showAchieved(true);
            }}
          >
            Show all
          </Button>
        </Empty>
      )}
    </>
  );
});

const Score = observer(({ state }: Props) => {
  const [all, medals, honors] = ["AllAwards", "AllMedals", "AllHonors"].map((name) => {
    const { achieved, total } = state.countOf(name);
    return `${achieved}/${total}`;
  });
  return (
    <p className="aw-score">
      Your rarity score: <b>{state.score.toFixed(2).replace(/0$/, "")}</b>
      <IconButton
        small
        path={mdiInformationOutline}
        label="What you have achieved"
        onTap={() => tell(`Achieved ${all} awards\n\nMedals ${medals}\nHonors ${honors}`)}
      />
    </p>
  );
});

const Pinned = observer(() => {
  const { pinnedList } = the("AwardsProvider");
  if (pinnedList.length === 0) return null;
  return (
    <section className="k-opening aw-pins">
      <h2>PINNED AWARDS</h2>
      {pinnedList.map((award) => (
        <div key={award.name} className="aw-pin">
          <div className="k-grow">
            <h3>
              {award.name}
              <IconButton
                small
                path={mdiInformationOutline}
                label={`About ${award.name}`}
                onTap={() => tell(award.description)}
              />
            </h3>
            <AwardProgress award={award} />
          </div>
          <PinButton award={award} />
        </div>
      ))}
    </section>
  );
});

const Filter = observer(({ state }: Props) => {
  const { hidden, categories, isFiltering, showsAchieved, showAchieved, showAll, showCategory, countOf } = state;
  return (
    <FilterBar label="Awards" isFiltering={isFiltering}>
      <SwitchRow label="Show achieved" value={showsAchieved} onChange={showAchieved} />
      <div className="aw-picks">
        <Pick isOn={hidden.length === 0} onChange={showAll}>
          <Icon path={mdiSelectAll} />
          <small>ALL</small>
        </Pick>
        {categories.map((category) => (
          <Pick key={category} isOn={!hidden.includes(category)} onChange={(on) => showCategory(category, on)}>
            <Icon path={icons[category.toLowerCase()] ?? mdiMedal} />
            {countOf(category).achieved}/{countOf(category).total}
            <small>{category || "Other"}</small>
          </Pick>
        ))}
      </div>
    </FilterBar>
  );
});
