/*
 * Shows the user's awards from Ovik with their rarity score, pins, sort menu and filter. After
 * checking the configuration, the page mounts a component for the current player, whose
 * AwardsState holds the consent, the loaded data, the sort order and the filter. The parts of the
 * page read that state and call its methods, and as MobX observers they redraw when it changes.
 * Pinned awards come from the shared AwardsProvider instead, which loading also updates.
 */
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
import { awardsSortTypes, getAwardsSortLabel } from "../../models/awards/awards_sort.ts";
import { platform } from "../../platform/platform.ts";
import { analytics } from "../../services/analytics.ts";
import { openLink } from "../../services/open_link.ts";
import { hasServiceAddress } from "../../services/outside_service.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import {
  EmptyMessage,
  ErrorMessage,
  LoadingMessage,
  StaleNotice,
  TryAgainButton,
} from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useRetryEvery30Seconds } from "../../widgets/common/use_retries.ts";
import { FilterBarWithSheet } from "../../widgets/list_sheet/filter_bar.tsx";
import { ShowItemsToggle } from "../../widgets/list_sheet/filter_toggle.tsx";
import { AwardCard } from "./award_card.tsx";
import { AboutOvikButton, AwardProgressAndDate, showInfoToast } from "./award_progress.tsx";
import { AwardsState } from "./awards_state.ts";
import { PinButton } from "./pin_button.tsx";

/**
 * Keys are in lower case because the filter bar converts a category's name before the lookup. A
 * category without an entry gets the medal icon.
 */
const categoryIcons: Record<string, string> = {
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

interface PageStateProps {
  state: AwardsState;
}

/**
 * The awards page: the user's honors and medals, with data from the community site Ovik. Says what the configuration
 * lacks if it has no access to that site.
 */
const AwardsPage = observer(() => {
  // Null if nothing is missing. The address is checked first, so if both are missing, the message
  // names only the address. The text completes the sentence shown below.
  const missingSetting = hasServiceAddress("ovik")
    ? platform().config.hasAwardsLogin
      ? null
      : 'no login for it ("awards")'
    : "no address for it";
  // Returns before a state exists for the player, so neither the settings nor the awards are
  // requested.
  if (missingSetting) {
    return (
      <PageFrame title="Awards">
        <EmptyMessage
          icon={mdiMedal}
          text={`Your awards come from Ovik, a community site outside the game. This app's configuration has ${missingSetting}.`}
        />
      </PageFrame>
    );
  }
  // Creates new state for each player, because every player must agree separately and sees only their own awards.
  return <AwardsPageForOneUser key={the("UserController").playerId} />;
});
export default AwardsPage;

const AwardsPageForOneUser = observer(() => {
  // The initializer function creates the state once per mount, not at each render. A new player
  // remounts this component through its key and thereby drops the previous player's awards.
  const [state] = useState(() => new AwardsState());
  // Kept as state and not as a ref, because the award list needs the element and can be rendered
  // only after another render has supplied it.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isVisible = useIsPageVisible();
  // Runs each time the page becomes visible, not only when it is mounted, so returning to the page
  // refreshes the awards. Without consent, onShown loads only the settings.
  useEffect(() => {
    if (!isVisible) return;
    analytics.logScreenView("awards");
    unawaited(state.onShown(), "awards");
  }, [isVisible, state]);
  const { errorCause, hasConsent } = state;
  // Repeats only if the site is unavailable. After a refusal, the next attempt comes from the
  // retry button or from showing the page again. The state binds its methods, so load can be
  // passed on its own, and overlapping calls share one request.
  useRetryEvery30Seconds(isVisible && errorCause === "site", state.load);
  // Shows the error instead of the last loaded awards if the Ovik site refuses the user or the app.
  const isLoaded = state.isLoaded && (errorCause === null || errorCause === "site");
  // The order of the cases matters. Loaded awards stay visible with a notice if a later request
  // finds the site unavailable. Consent is compared with false because null means that the
  // settings are still loading: the user then sees the loading message and not a brief request for
  // consent.
  return (
    <PageFrame
      title="Awards"
      scrollRef={setScroller}
      appBarButtons={
        <>
          <AboutOvikButton />
          {isLoaded && <GraphAndSortButtons state={state} />}
        </>
      }
      fixedContent={
        isLoaded && errorCause && <StaleNotice text="Ovik doesn't respond: these awards may be out of date." />
      }
      footer={isLoaded && <AwardsFilterBar state={state} />}
    >
      {isLoaded ? (
        scroller && <RarityScoreAndAwardLists state={state} scroller={scroller} />
      ) : hasConsent === false ? (
        <ConsentRequest state={state} />
      ) : errorCause ? (
        <AwardsErrorMessage state={state} />
      ) : (
        <LoadingMessage text="Calling Ovik..." />
      )}
    </PageFrame>
  );
});

/**
 * Needs no observer because it reads nothing from the state. giveConsent changes hasConsent, which
 * makes the parent replace this request with the loading message.
 */
const ConsentRequest = ({ state }: PageStateProps) => (
  <EmptyMessage
    icon={mdiMedal}
    text="Your awards come from Ovik, a community site outside the game. Ovik needs your API key to show your progress."
  >
    <Button variant="contained" onClick={() => unawaited(state.giveConsent(), "awards")}>
      Show my awards
    </Button>
  </EmptyMessage>
);

const AwardsErrorMessage = observer(({ state }: PageStateProps) => {
  // Used for an unavailable site and for an unknown user. The case of a refused login omits it,
  // because a corrected configuration takes effect only after a restart.
  const retryButton = <TryAgainButton sendRequest={state.load} requestLogName="awards" />;
  // Appears only if no awards have been loaded yet, since the parent otherwise keeps showing the
  // old ones for this cause.
  if (state.errorCause === "site") {
    return (
      <ErrorMessage title="There was an error contacting with Ovik!" text="Please try again later.">
        <p>If this problem reoccurs, please let us know!</p>
        {retryButton}
      </ErrorMessage>
    );
  }
  if (state.errorCause === "login") {
    return (
      <ErrorMessage
        title="Ovik refused this app's login!"
        text={'Please correct "awards" in kuvo.config.json, then start the app again.'}
      >
        <p>It isn't your own account: Ovik gives apps a login of their own.</p>
      </ErrorMessage>
    );
  }
  // Only the cause "user" is left here, because the parent renders this component only when there
  // is an error.
  const siteUrl = platform().config.serviceUrls.ovik ?? "";
  return (
    <ErrorMessage
      title="There was an error with Ovik!"
      text="Please make sure you have a valid account with Ovik in order to use this section."
    >
      <p>
        Don't have one? Have you changed your API key recently? Login with Ovik and then reload this section! Otherwise,
        there might be a problem signing in with Ovik, please try again later!
      </p>
      <span className="k-row">
        <Button variant="outlined" onClick={() => openLink(`${siteUrl}/`)}>
          Open Ovik
        </Button>
        {retryButton}
      </span>
    </ErrorMessage>
  );
});

const GraphAndSortButtons = observer(({ state }: PageStateProps) => {
  // The bars follow the hidden categories but not the switch for achieved awards, so the graph can
  // contain awards that the list leaves out. The graph button disappears if no bars remain, for
  // example when all categories are hidden.
  const { currentSort, sortBy, graphBarsOfShownCategories } = state;
  return (
    <>
      {graphBarsOfShownCategories.length > 0 && (
        <IconButton
          icon={mdiChartBar}
          label="Graph of the awards' rarity"
          captionIfRoom="Graph"
          onTap={() =>
            unawaited(
              the("Navigation").openPage("AwardsGraphs", { entries: state.graphBarsOfShownCategories }),
              "awards graph",
            )
          }
        />
      )}
      <MenuButton
        icon={mdiSortVariant}
        label="Sort awards"
        captionIfRoom="Sort"
        actions={awardsSortTypes.map((type) => ({
          label: getAwardsSortLabel(type),
          isChosen: type === currentSort,
          // Sorts the list at once and stores the choice for the next time. If the current order
          // is null, no entry of the menu is marked as chosen.
          run: () => sortBy(type),
        }))}
      />
    </>
  );
});

/**
 * Awards arrive here already sorted and filtered. Their grid IDs combine group and ID, because the
 * response lists IDs separately within each group, so an ID alone needn't be unique.
 */
const RarityScoreAndAwardLists = observer(({ state, scroller }: PageStateProps & { scroller: HTMLElement }) => {
  const { shownAwards, setAllCategoriesShown, setAchievedAwardsShown } = state;
  return (
    <>
      <UserRarityScore state={state} />
      <PinnedAwards />
      <h2 className="aw-title">AWARDS LIST</h2>
      <CardGrid scroller={scroller} items={shownAwards} getId={({ group, id }) => `${group} ${id}`}>
        {(award) => <AwardCard award={award} />}
      </CardGrid>
      {shownAwards.length === 0 && (
        <EmptyMessage icon={mdiFilterVariant} text="No award matches your filter.">
          <Button
            onClick={() => {
              // Resets both filters because either one can empty the list: even with all
              // categories shown, nothing is left if the user has achieved every award and
              // achieved ones are hidden.
              setAllCategoriesShown(true);
              setAchievedAwardsShown(true);
            }}
          >
            Show all
          </Button>
        </EmptyMessage>
      )}
    </>
  );
});

const UserRarityScore = observer(({ state }: PageStateProps) => {
  // These totals are stored in the same map as the counts of the categories, and the lookup
  // ignores case. The names must stay in the order of the variables on the left. 120 achieved of
  // 400 gives "120/400", and a missing count gives "0/0".
  const [all, medals, honors] = ["AllAwards", "AllMedals", "AllHonors"].map((name) => {
    const { achieved, total } = state.getAchievedAndTotalOfCategory(name);
    return `${achieved}/${total}`;
  });
  // Rounds the score to two decimals and removes at most one final zero: 12.5 shows as "12.5", 12
  // as "12.0" and 12.34 unchanged.
  return (
    <p className="aw-score">
      Your rarity score: <b>{state.userRarityScore.toFixed(2).replace(/0$/, "")}</b>
      <IconButton
        isSmall
        icon={mdiInformationOutline}
        label="What you have achieved"
        onTap={() => showInfoToast(`Achieved ${all} awards\n\nMedals ${medals}\nHonors ${honors}`)}
      />
    </p>
  );
});

/**
 * Reads the provider's list directly, so a change of the pins appears here without loading the
 * awards again.
 */
const PinnedAwards = observer(() => {
  const { pinnedList } = the("AwardsProvider");
  // Leaves out the whole section, including its title, if nothing is pinned.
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
                isSmall
                icon={mdiInformationOutline}
                label={`About ${award.name}`}
                onTap={() => showInfoToast(award.description)}
              />
            </h3>
            <AwardProgressAndDate award={award} />
          </div>
          <PinButton award={award} />
        </div>
      ))}
    </section>
  );
});

const AwardsFilterBar = observer(({ state }: PageStateProps) => {
  // The methods can be taken out of the state like this because it binds them to itself.
  const {
    hiddenCategories,
    categoryNames,
    isFiltering,
    areAchievedAwardsShown,
    setAchievedAwardsShown,
    setAllCategoriesShown,
    setCategoryShown,
    getAchievedAndTotalOfCategory,
  } = state;
  // The toggle for all categories is on only while none is hidden, and switching it off hides each
  // of them. The numbers come from the site's summary and not from the shown awards, so they don't
  // change with the filter.
  return (
    <FilterBarWithSheet sheetLabel="Awards" isFiltering={isFiltering}>
      <SwitchRow label="Show achieved" value={areAchievedAwardsShown} onChange={setAchievedAwardsShown} />
      <div className="aw-picks">
        <ShowItemsToggle areItemsShown={hiddenCategories.length === 0} onChange={setAllCategoriesShown}>
          <Icon path={mdiSelectAll} />
          <small>ALL</small>
        </ShowItemsToggle>
        {categoryNames.map((category) => (
          <ShowItemsToggle
            key={category}
            areItemsShown={!hiddenCategories.includes(category)}
            onChange={(on) => setCategoryShown(category, on)}
          >
            <Icon path={categoryIcons[category.toLowerCase()] ?? mdiMedal} />
            {getAchievedAndTotalOfCategory(category).achieved}/{getAchievedAndTotalOfCategory(category).total}
            <small>{category || "Other"}</small>
          </ShowItemsToggle>
        ))}
      </div>
    </FilterBarWithSheet>
  );
});
