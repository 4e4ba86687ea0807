/*
 * Shows the players open to retaliation, with the chain status and a countdown to the next update
 * above them. RetalsController holds the targets, the errors and the update schedule; the page
 * starts its updating while visible, and the observers here render from it. The refresh button
 * asks the same controller for an update and reports a failure in a toast, whereas the list itself
 * shows errors in place. Targets also drop out as time passes, without a new request.
 */
import { showDialog } from "../../providers/navigation.ts";
import "./retals.css";
import { mdiCog, mdiInformationOutline, mdiRefresh, mdiSword } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { clock } from "../../utils/clock.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { MenuButton } from "../../widgets/common/menu_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, ErrorMessage, LoadingMessage, StaleNotice } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { useStableWhileTouched } from "../../widgets/common/use_stable_while_touched.ts";
import { getManageSpiesActions } from "../../widgets/spies/spies_source.tsx";
import { RetalCard } from "./retal_card.tsx";

/**
 * Shared by the toast after a manual refresh and the list's error message, which add their own
 * endings.
 */
const retalsErrorText = "There was an issue fetching targets, there might be a connection error with the API.";

async function refreshRetalsOrShowError() {
  const retalsController = the("RetalsController");
  // Made before the await, so that it refers to the player for whom the refresh was started. If
  // the player has changed by the time the request fails, the error is no longer of interest and
  // no toast appears.
  const isSamePlayer = createSamePlayerCheck();
  if ((await retalsController.updateRetals()) || !isSamePlayer()) return;
  // Read after the update has finished, so it reflects the outcome of this refresh.
  const text = retalsController.isAccessDenied
    ? "You have no access to your faction's attacks."
    : `${retalsErrorText} Please try again in a while`;
  showToast({ text, color: toastPalette.orange, seconds: 6 });
}

const openRetalsInfoDialog = () => showDialog("RetalsInfoDialog", {});

/** Lists players who recently attacked the user's faction and can be attacked in retaliation. */
const RetalsPage = observer(() => {
  const retalsController = the("RetalsController");
  const isTabVisible = useIsPageVisible();
  // Held in state so that setting it renders the page again; RetalList is left out until the
  // scrolling element exists.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const menuActions = getManageSpiesActions();
  // What startUpdating returns serves as the effect's cleanup, so React calls it when the page is
  // hidden or unmounted. While the page is hidden the effect starts nothing.
  useEffect(() => (isTabVisible ? retalsController.startUpdating() : undefined), [isTabVisible, retalsController]);
  return (
    <PageFrame
      title="Retaliation"
      scrollRef={setScroller}
      appBarButtons={
        <>
          <IconButton
            icon={mdiInformationOutline}
            label="About retaliation"
            captionIfRoom="About"
            onTap={openRetalsInfoDialog}
          />
          <IconButton
            icon={mdiRefresh}
            label="Refresh"
            captionIfRoom
            onTap={() => unawaited(refreshRetalsOrShowError, "retaliation")}
          />
          {menuActions.length > 0 && <MenuButton icon={mdiCog} label="Options" captionIfRoom actions={menuActions} />}
        </>
      }
    >
      <div className="pc-head">
        <ChainWidget />
        {!retalsController.isAccessDenied && <NextUpdateCountdown />}
      </div>
      {scroller && <RetalList scroller={scroller} />}
    </PageFrame>
  );
});
export default RetalsPage;

/**
 * Separate from the page so that the change of the seconds renders this line alone, not the list
 * of cards.
 */
const NextUpdateCountdown = observer(() => {
  const retalsController = the("RetalsController");
  // The method is passed without its object, so it must stay usable when called on its own.
  const secondsLeft = useClockValue(retalsController.getSecondsToNextUpdate);
  return (
    <p className="r-next k-quiet">
      {retalsController.isUpdating ? (
        "Updating..."
      ) : (
        <>
          Next update in <b>{secondsLeft}</b> {secondsLeft === 1 ? "second" : "seconds"}
        </>
      )}
    </p>
  );
});

const RetalList = observer(({ scroller }: { scroller: HTMLElement }) => {
  const retalsController = the("RetalsController");
  const { isLoaded, isAccessDenied, lastError } = retalsController;
  // Renders again when a target expires.
  useClockValue((now) => retalsController.getOpenRetalsAt(now).length);
  // Both hooks have to stay above the early returns below, since React needs the same hooks in the
  // same order on every render. The list is computed afresh from the current time, so expired
  // targets are missing from it even if no update has run.
  const openRetals = useStableWhileTouched(scroller, retalsController.getOpenRetalsAt(clock.now()));
  // Denied access is checked first, because otherwise the user would see a loading or a connection
  // message instead of the advice about permissions. A failure before the first load replaces the
  // list; a later one leaves it in place under a notice.
  if (isAccessDenied) return <NoFactionAccessMessage />;
  if (!isLoaded)
    return lastError ? (
      <ErrorMessage text={`${retalsErrorText} (${lastError.zendraErrorDetails})`} />
    ) : (
      <LoadingMessage />
    );
  return (
    <>
      {lastError && <StaleNotice text={`The list may be out of date: ${lastError.zendraErrorDetails}`} />}
      {openRetals.length === 0 ? (
        <EmptyMessage icon={mdiSword} text="No retaliation targets found!" />
      ) : (
        <div className="pc-roster" {...getLayoutPartAttribute("movingItems")}>
          {openRetals.map((retal) => (
            <RetalCard key={retal.playerId} retal={retal} />
          ))}
        </div>
      )}
    </>
  );
});

/**
 * Leads the user to TargetsOptionsPage, where the text says that the section can be turned off.
 */
const NoFactionAccessMessage = () => (
  <ErrorMessage
    title="Permission error!"
    icon={mdiSword}
    text="You do not seem to have Faction API permissions to use this feature. If you think there might be an error, please talk to your faction leaders about it. If you wish, you can deactivate this section altogether in its options."
  >
    <Button
      variant="outlined"
      onClick={() => unawaited(the("Navigation").openPage("TargetsOptionsPage", {}), "options")}
    >
      Options
    </Button>
  </ErrorMessage>
);
