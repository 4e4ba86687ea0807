/*
 * Puts together the stakeouts page: app bar buttons, a notice while alerts are silenced, the list
 * of cards and the dialogs for adding a player and for help. Players come from the stakeoutList of
 * StakeoutsController, while the page itself remembers which dialog is open and which element
 * scrolls. The switch, the notice and the list are separate observers, so a change in what one of
 * them reads can redraw that part without the whole page.
 */
import "./stakeouts.css";
import "../../widgets/player_card/player_card.css";
import { mdiAccountPlus, mdiBellSleep, mdiCctv, mdiInformationOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardGrid } from "../../widgets/common/card_grid.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { AddPlayerDialog } from "../../widgets/kept_players/add_player_dialog.tsx";
import { StakeoutCard } from "./stakeout_card.tsx";
import { StakeoutsInfoDialog } from "./stakeouts_info_dialog.tsx";

/**
 * Checked in two places, when the add dialog is requested and again inside it, and quoted in the
 * message that both show.
 */
const maxStakeouts = 15;

/** Lists the watched players, and the conditions that trigger an alert for each. */
const StakeoutsPage = observer(() => {
  const { stakeoutList } = the("StakeoutsController");
  // A single value for both dialogs, so they can't be open together; the empty string means none.
  const [openedDialog, setOpenedDialog] = useState<"" | "add" | "info">("");
  // State instead of a plain ref: setScroller is passed as scrollRef, and storing the element
  // causes another render. Until then it is null and the loading message shows, because the list
  // needs a real element to work with.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const isListFull = stakeoutList.players.length >= maxStakeouts;
  const fullListMessage = `You have reached a maximum of ${maxStakeouts} stakeout targets!`;
  const closeDialog = () => setOpenedDialog("");
  // With 15 players the "Add" button still responds, but with a message instead of the dialog.
  // With 14 the dialog opens. The button in the empty list uses the same function.
  const openAddDialog = () => {
    if (!isListFull) return setOpenedDialog("add");
    showToast({ text: fullListMessage, color: toastPalette.grey });
  };
  // The order of the cases matters: a list that isn't loaded yet must show as loading, not as "No
  // stakeout targets!", so the empty check comes after it.
  return (
    <PageFrame
      title="Stakeouts"
      scrollRef={setScroller}
      fixedContent={<StakeoutsSilencedNotice />}
      appBarButtons={
        <>
          <IconButton
            icon={mdiAccountPlus}
            label="Add"
            captionIfRoom
            className={isListFull ? "st-full" : ""}
            onTap={openAddDialog}
          />
          <IconButton
            icon={mdiInformationOutline}
            label="About stakeouts"
            captionIfRoom="About"
            onTap={() => setOpenedDialog("info")}
          />
          <StakeoutsSwitch />
        </>
      }
    >
      {!stakeoutList.isLoaded || !scroller ? (
        <LoadingMessage />
      ) : stakeoutList.players.length === 0 ? (
        <EmptyMessage icon={mdiCctv} text="No stakeout targets!">
          <Button variant="outlined" endIcon={<Icon path={mdiAccountPlus} />} onClick={openAddDialog}>
            Add your first one:
          </Button>
        </EmptyMessage>
      ) : (
        <StakeoutList scroller={scroller} />
      )}
      {openedDialog === "add" && (
        <AddPlayerDialog
          icon={mdiCctv}
          label="Insert player ID"
          listName="stakeouts"
          getListErrorOrEmpty={(addingCount) =>
            stakeoutList.players.length + addingCount >= maxStakeouts ? fullListMessage : ""
          }
          onClose={closeDialog}
        />
      )}
      {openedDialog === "info" && <StakeoutsInfoDialog onClose={closeDialog} />}
    </PageFrame>
  );
});
/**
 * The components below are constants declared after the page that uses them. This works because
 * the page is rendered once the whole module has run.
 */
export default StakeoutsPage;

/**
 * Main switch for stakeouts in the app bar. It shows the controller's state and not its own, and
 * is disabled while enabling is still under way, which prevents a second tap in that time.
 */
const StakeoutsSwitch = observer(() => {
  // The two methods are taken off the controller and called without it, so they must stay bound to
  // their instance.
  const { stakeoutsEnabled, isEnablingStakeouts, enableStakeOuts, disableStakeouts } = the("StakeoutsController");
  // Enabling is asynchronous and is handed to unawaited as a function, while disabling is a direct
  // call. The toast follows at once in both cases, without waiting for enabling to finish.
  const switchStakeouts = (on: boolean) => {
    if (on) unawaited(enableStakeOuts, "stakeouts");
    else disableStakeouts();
    showToast({ text: `Stakeouts ${on ? "enabled" : "disabled"}!`, seconds: 2, subject: "stakeouts" });
  };
  return (
    <Switch
      checked={stakeoutsEnabled}
      disabled={isEnablingStakeouts}
      sx={{ mr: 1 }}
      onChange={(_, on) => switchStakeouts(on)}
      slotProps={{ input: { "aria-label": "Stakeouts" } }}
    />
  );
});

/**
 * Notice with the end of the silence and a button that ends it early. It renders nothing when
 * alerts aren't silenced.
 */
const StakeoutsSilencedNotice = observer(() => {
  const { stakeoutsSleepTime } = the("SettingsProvider");
  // The stored time is the end of the silence, so a time equal to now or in the past means that
  // alerts aren't silenced. Reading now through useClockValue ties the notice to the clock, as the
  // setting itself doesn't change when the time is reached.
  const areStakeoutsSilenced = useClockValue((now) => stakeoutsSleepTime > now);
  if (!areStakeoutsSilenced) return null;
  const { formatHour } = createFormatterForGivenTime(stakeoutsSleepTime);
  return (
    <div className="st-silence" role="status">
      <Icon path={mdiBellSleep} className="k-orange" />
      <span className="k-grow">
        Alerts silenced until <b>{formatHour}</b>
      </span>
      <Button onClick={the("StakeoutsController").disableSleepStakeouts}>Deactivate</Button>
    </div>
  );
});

/**
 * Grid of cards, which also keeps track of the open ones. The ids are held here and not in the
 * cards, so several can be open and a card that is mounted again finds its state. Leaving the page
 * forgets them.
 */
const StakeoutList = observer(({ scroller }: { scroller: HTMLElement }) => {
  const { players } = the("StakeoutsController").stakeoutList;
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(new Set());
  // The symmetric difference with a single id flips that id: from {7}, toggling 9 gives {7, 9},
  // and toggling 7 gives an empty set. It returns a new set, which React needs to notice the
  // change.
  const toggleCard = (id: string) => setOpenIds((currentIds) => currentIds.symmetricDifference(new Set([id])));
  return (
    <CardGrid scroller={scroller} items={players} getId={({ id }) => id}>
      {(stakeout) => (
        <StakeoutCard
          stakeout={stakeout}
          isOpen={openIds.has(stakeout.id)}
          onToggleOpen={() => toggleCard(stakeout.id)}
        />
      )}
    </CardGrid>
  );
});
