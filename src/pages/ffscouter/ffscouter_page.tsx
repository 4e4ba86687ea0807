/*
 * Decides what the user sees: a notice while the remote configuration turns FFScouter off, a
 * prompt until the user has enabled it, or the target finder. The finder creates one
 * `FFScouterPageState` and passes it to the search form, the refresh button and the results. Taps
 * call methods of that state, and the components are observers, so they render again when the
 * fields they read change. Unmounting the finder disposes the state, after which late responses
 * are ignored.
 */
import {
  mdiAccountPlusOutline,
  mdiAlertCircleOutline,
  mdiCloudOffOutline,
  mdiInformationOutline,
  mdiMagnify,
  mdiShieldOutline,
  mdiStop,
  mdiSync,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { ffScouterErrorCodeByName } from "../../providers/ffscouter/ffscouter_comm.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { useOnLeaveSection } from "../../widgets/chaining/chaining_tab.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, ErrorMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useCanCancelAfterHalfSecond } from "../../widgets/common/use_can_cancel_after_delay.ts";
import "./ffscouter.css";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { FFScouterPageState } from "./ffscouter_page_state.ts";
import { FoundTargetCard } from "./found_target_card.tsx";
import { TargetSearchForm } from "./target_search_filters.tsx";

/**
 * Used where no page state exists. `TargetFinder` passes the state's own method to `InfoButton`
 * instead, which also removes the error about an unregistered key when the user comes back.
 */
const openInfoPage = () => unawaited(the("Navigation").openPage("FFScouterInfoPage", {}), "FFScouter");

/** Page that finds players whom the user can beat, according to FFScouter's estimates of their strength. */
const FFScouterPage = observer(() => {
  const { ffScouterEnabledStatusRemoteConfig: isAllowed, ffScouterEnabledStatus } = the("SettingsProvider");
  // The key makes React mount a new finder when another player signs in. The old state is
  // disposed, and the new one loads its own saved data, so no targets or fair-fight values carry
  // over.
  if (isAllowed && ffScouterEnabledStatus === 1) return <TargetFinder key={the("UserController").playerId} />;
  return (
    <PageFrame title="FFScouter" appBarButtons={<InfoButton />}>
      {isAllowed ? <EnablePrompt /> : <TemporarilyDisabledMessage />}
    </PageFrame>
  );
});
export default FFScouterPage;

const InfoButton = ({ open = openInfoPage }: { open?(): void }) => (
  <IconButton icon={mdiInformationOutline} label="About FFScouter" captionIfRoom="About" onTap={open} />
);

/** Shown while the app's remote configuration disables FFScouter for everybody. */
const TemporarilyDisabledMessage = () => (
  <section className="k-none">
    <Icon path={mdiCloudOffOutline} size="xl" />
    <b className="k-big">FFScouter temporarily deactivated</b>
    <p>This feature is temporarily disabled. Please try again later.</p>
  </section>
);

const EnablePrompt = () => (
  <section className="k-none">
    <Icon path={mdiShieldOutline} size="xl" />
    <b className="k-big">FFScouter is not enabled</b>
    <p>Please review the information, terms and data policy before enabling FFScouter</p>
    <Button variant="contained" startIcon={<Icon path={mdiInformationOutline} />} onClick={openInfoPage}>
      Review & Enable
    </Button>
  </section>
);

const TargetFinder = observer(() => {
  // The initializer function runs once per mount. Passing `new FFScouterPageState()` directly
  // would build a state, and start loading its saved data, at each render.
  const [state] = useState(() => new FFScouterPageState());
  // The effect does nothing but return `dispose` as its cleanup. The method can be passed without
  // its object because the state binds its methods automatically.
  useEffect(() => state.dispose, [state]);
  useOnLeaveSection(state.stopTargetsRefresh);
  return (
    <PageFrame
      title="FFScouter"
      appBarButtons={
        <>
          {state.targets.length > 0 && <RefreshAllStatusesButton state={state} />}
          <InfoButton open={() => unawaited(state.openInfoPage(), "FFScouter")} />
        </>
      }
    >
      {state.isLoaded ? (
        <>
          <TargetSearchForm state={state} />
          <SearchResults state={state} />
        </>
      ) : (
        <LoadingMessage />
      )}
    </PageFrame>
  );
});

interface PageStateProps {
  state: FFScouterPageState;
}

/**
 * Refreshes the status of all targets. During a refresh, the button shows the progress and a tap cancels the refresh.
 */
const RefreshAllStatusesButton = observer(({ state }: PageStateProps) => {
  const refreshRun = state.runningTargetsRefresh;
  // Called before the early return below, because React needs the same hooks in the same order at
  // each render, whether or not a refresh is running.
  const canStop = useCanCancelAfterHalfSecond(refreshRun);
  if (!refreshRun) {
    return (
      <IconButton
        icon={mdiSync}
        label="Refresh all statuses"
        captionIfRoom="Refresh"
        onTap={() => unawaited(state.refreshAllTargetStatuses(), "found targets")}
      />
    );
  }
  // The stop button takes the place of the refresh button, so the second tap of a double tap would
  // land on it. `canStop` ignores such a tap. The handler holds the run from this render, so it
  // can't stop a later one.
  return (
    <span className="k-counted">
      <IconButton
        icon={mdiStop}
        label="Stop refreshing"
        captionIfRoom="Stop"
        onTap={() => canStop && refreshRun.stop()}
      />
      <span className="k-counter">
        {refreshRun.processedCount}/{refreshRun.totalCount}
      </span>
    </span>
  );
});

const SearchResults = observer(({ state }: PageStateProps) => {
  const { isSearching, searchErrorMessageAndCode, targets } = state;
  if (isSearching) return <LoadingMessage text="Searching..." />;
  // This is `false` for an empty list, which the code below relies on to leave the cards out or to
  // show the hint. A target without id gets its position as key: the third one becomes "nobody 2".
  const targetCards = targets.length > 0 && (
    <div className="pc-roster" {...getLayoutPartAttribute("movingItems")}>
      {targets.map((target, index) => (
        <FoundTargetCard key={target.playerId ?? `nobody ${index}`} state={state} target={target} />
      ))}
    </div>
  );
  // A failed search keeps the earlier targets, so they appear below the error. A search that finds
  // nobody also sets a message but empties the list, so the message stands alone.
  if (searchErrorMessageAndCode) {
    return (
      <>
        <ErrorMessage icon={mdiAlertCircleOutline} title={searchErrorMessageAndCode.message}>
          {searchErrorMessageAndCode.code === ffScouterErrorCodeByName.keyNotRegistered && (
            <>
              <p>Your API key is not registered with FFScouter. You can register it directly from Zendra Kuvo.</p>
              <Button
                variant="outlined"
                startIcon={<Icon path={mdiAccountPlusOutline} />}
                onClick={() => unawaited(state.openKeySetup(), "FFScouter")}
              >
                Register Key
              </Button>
            </>
          )}
        </ErrorMessage>
        {targetCards && <p className="pc-note k-quiet">From your last search:</p>}
        {targetCards}
      </>
    );
  }
  return (
    targetCards || (
      <EmptyMessage icon={mdiMagnify} text="Set your filters and tap Find Targets to search via FFScouter" />
    )
  );
});
