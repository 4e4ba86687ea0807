/*
 * Shows a dialog in which the user picks one of two sources of spy reports, loads the reports and
 * searches them. The running request in SpiesController decides what the dialog contains: a
 * progress message with a Cancel button, or the source and the list. The chosen source lives in
 * SettingsProvider and the search text in a SpiesSearch object, and the observer components render
 * again when these change. The update itself runs outside the components and reports its result as
 * a toast, so it doesn't need the dialog to stay open.
 */
import { showDialog } from "../../providers/navigation.ts";
import "./spies.css";
import { mdiIncognito, mdiInformationOutline, mdiMagnify, mdiNoteEditOutline, mdiSwapHorizontal } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { Virtuoso } from "react-virtuoso";
import { the } from "../../config/registry.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { statsOld } from "../../providers/spies/spies_controller.ts";
import type { SpiedValue, Spy } from "../../providers/spies/spy.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../common/icon_button.tsx";
import { ListDialog } from "../common/list_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { SearchField } from "../common/search_field.tsx";
import { EmptyMessage, LoadingMessage } from "../common/status_messages.tsx";
import { SpiesSearch } from "./spies_search.ts";
import { getOtherSpiesSource, SpiesSourceIcon, spiesSourceNames, TimeSinceSpiesUpdate } from "./spies_source.tsx";

async function updateSpiesWithToast() {
  const spies = the("SpiesController");
  // The source that is being loaded. The user may switch to the other one meanwhile.
  const { spiesSource } = the("SettingsProvider");
  // Must be created before the await, so that it can tell afterwards whether the player has
  // changed in the meantime.
  const isSamePlayer = createSamePlayerCheck();
  const isUpdated = await spies.refreshSpyList();
  // The result belongs to the player who started the update, so another player gets no toast,
  // whether it succeeded or failed.
  if (!isSamePlayer()) return;
  showToast({
    text: isUpdated
      ? `Update successful!\n\n${spies.listsBySource[spiesSource].receivedCount} spies retrieved!`
      : "Update failed!",
    subject: "update of spies",
    color: isUpdated ? toastPalette.green : toastPalette.red,
    seconds: 4,
  });
}

/** Lets the user choose the source of spy reports, load the faction's reports from it, and search them. */
const SpiesManagementDialog = observer(() => {
  const { close } = usePageHandle();
  // cancelRequests is handed to the button without its controller, so it must keep working when it
  // is called detached.
  const { runningRequestSourceAndId, cancelRequests } = the("SpiesController");
  return (
    <ListDialog
      title="SPIES MANAGEMENT"
      closesOnOutsideTap={false}
      onClose={() => close()}
      actions={
        <>
          {runningRequestSourceAndId && (
            <Button color="warning" onClick={cancelRequests}>
              Cancel
            </Button>
          )}
          <Button onClick={() => close()}>Close</Button>
        </>
      }
    >
      {runningRequestSourceAndId ? (
        <div className="k-grow s-fetching">
          <LoadingMessage text={`Updating ${spiesSourceNames[runningRequestSourceAndId.source]}...`} />
          <p className="k-quiet">(time limit is 2 minutes)</p>
        </div>
      ) : (
        <SpySourceAndListView />
      )}
    </ListDialog>
  );
});
export default SpiesManagementDialog;

/**
 * Shown while no request is running. A running request replaces this view with the progress
 * message and so unmounts it, which means that the search text is empty again after an update.
 */
const SpySourceAndListView = observer(() => {
  const settings = the("SettingsProvider");
  const { isSourceAddressConfigured, spyListFromChosenSource } = the("SpiesController");
  // The initializer function creates one search object per mount. Creating it directly in the
  // render would lose the query, and the sorted entries that it caches, each time.
  const [search] = useState(() => new SpiesSearch());
  const { query, matchingSpies } = search;
  const { spiesSource } = settings;
  const otherSource = getOtherSpiesSource(spiesSource);
  // Writes the setting and starts no request. The other source's list shows what was loaded for it
  // earlier, until the user presses the update button.
  const switchSource = () => {
    settings.spiesSource = otherSource;
  };
  // An empty result has two possible reasons, which get different messages. If the source has 40
  // reports and none matches the query, the text says that no player was found; if it has no
  // reports, the text asks for an update. Virtuoso mounts just the cards near the visible part,
  // which keeps long lists fast.
  return (
    <>
      <div className="s-source">
        <p className="k-line">
          <SpiesSourceIcon source={spiesSource} size="l" />
          <span>
            <b>{spiesSourceNames[spiesSource]}</b>
            <br />
            <TimeSinceSpiesUpdate />
          </span>
          <IconButton
            icon={mdiSwapHorizontal}
            label={`Switch to ${spiesSourceNames[otherSource]}`}
            onTap={switchSource}
          />
        </p>
        <Button
          variant="contained"
          disabled={!isSourceAddressConfigured}
          onClick={() => unawaited(updateSpiesWithToast(), "update spies")}
        >
          Update!
        </Button>
      </div>
      {!isSourceAddressConfigured && (
        <p className="k-t12 k-quiet">{spiesSourceNames[spiesSource]} has no address in your configuration file.</p>
      )}
      <SearchField placeholder="Search by name or ID..." value={query} onChange={search.setQuery} />
      <p className="k-t12 k-quiet" role="status">
        Found {matchingSpies.length} spies
      </p>
      <div className="k-grow">
        {matchingSpies.length > 0 ? (
          <Virtuoso data={matchingSpies} itemContent={(_, spy) => <SpiedPlayerCard spy={spy} />} />
        ) : (
          <EmptyMessage
            icon={spyListFromChosenSource.spies.length > 0 ? mdiMagnify : mdiIncognito}
            text={
              spyListFromChosenSource.spies.length > 0
                ? "No spied player has this name or ID"
                : "Your faction's spies show here once you update"
            }
          />
        )}
      </div>
    </>
  );
});

/**
 * A report may lack the player's name or id. Without a name the card says "Player", and without an
 * id it leaves out the id and both buttons.
 */
function SpiedPlayerCard({ spy }: { spy: Spy }) {
  const { playerId, playerName, source } = spy;
  const name = playerName || "Player";
  // An empty name becomes null here, so that the placeholder "Player" is not passed on as if it
  // were a name.
  const editNote = () => showDialog("PlayerNotesDialog", { playerId, playerName: playerName || null });
  // Number("") would be 0, but the button for this dialog exists only if there is an id.
  const openStatsDialog = () => showDialog("StatsDialog", { playerId: Number(playerId), playerName });
  // Whether each value has a date of its own. Only Ovik sends them; the other source has one date for the whole report.
  const hasDateForEachStat = source === "ovik";
  // The total shows its date for both sources. For a source with one date per report, this is the
  // line where the user sees it.
  return (
    <div className="s-slot">
      <section className="k-card s-card">
        <p className="k-line">
          <b className="k-cut">{name}</b>
          {playerId && <span className="k-t12 k-quiet">[{playerId}]</span>}
          {playerId && (
            <IconButton icon={mdiInformationOutline} label={`What is known of ${name}`} onTap={openStatsDialog} />
          )}
          {playerId && <IconButton icon={mdiNoteEditOutline} label={`Note about ${name}`} onTap={editNote} />}
        </p>
        <SpiedStat label="STR" spied={spy.strength} hasDate={hasDateForEachStat} />
        <SpiedStat label="DEF" spied={spy.defense} hasDate={hasDateForEachStat} />
        <SpiedStat label="SPD" spied={spy.speed} hasDate={hasDateForEachStat} />
        <SpiedStat label="DEX" spied={spy.dexterity} hasDate={hasDateForEachStat} />
        <SpiedStat label="TOTAL" spied={spy.total} hasDate />
      </section>
    </div>
  );
}

/**
 * A value of -1 means unknown: it is shown as "??" and without a date, even if hasDate is set.
 * Zero is a real value and is formatted like other numbers.
 */
const SpiedStat = ({
  label,
  spied: { value, seenAt },
  hasDate,
}: {
  label: string;
  spied: SpiedValue;
  hasDate: boolean;
}) => (
  <p className="s-value">
    <span>{label}: </span>
    <b>{value === -1 ? "??" : formatBigNumbers(value)}</b>
    {hasDate && value !== -1 && <span className="k-t11 k-quiet k-end">{statsOld(seenAt)}</span>}
  </p>
);
