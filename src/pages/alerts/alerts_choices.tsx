/*
 * Provides two dialogs, for excluded events and for wanted refills, that differ just in their
 * options and in the methods they call. Both read the current selection from the `FirestoreHelper`
 * and pass it to a shared list of switches. A tap goes straight to the matching add or remove
 * method, so there is nothing to save or cancel when the dialog closes.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

/**
 * The first entry of each pair is the kind that is added to `eventsFilter` and compared with it,
 * the second is just the label. Changing a kind would make the switch miss selections stored
 * before.
 */
const excludableEventKindOptions = [
  ["crimes", "Organized crimes"],
  ["trains", "Company trains"],
  ["racing", "Racing"],
  ["bazaar", "Bazaar"],
  ["attacks", "Attacks"],
  ["revives", "Revives"],
  ["trades", "Trades"],
  ["market_sales", "Market sales"],
  ["bounty_claims", "Bounty claims"],
  ["referrals", "Player referrals"],
  ["faction_applications", "Faction applications"],
  ["rental", "Property rental"],
] as const;

const refillKindOptions = [
  ["energy", "Energy"],
  ["nerve", "Nerve"],
  ["token", "Casino tokens"],
] as const;

interface ChoicesDialogProps {
  title: string;
  text: string;
  options: readonly (readonly [kind: string, label: string])[];
  /**
   * Read by the two observing dialogs and handed down, because `ChoicesDialog` observes nothing
   * itself. A change made inside the same array would not redraw the switches.
   */
  selectedKinds: readonly string[];
  /** Whether the switches exclude kinds from the alerts instead of including them. They then look different. */
  isExclusionList?: boolean;
  onToggle(kind: string, on: boolean): Promise<unknown>;
}

/** Dialog with a switch for each kind of event or refill. */
function ChoicesDialog({ title, text, options, selectedKinds, isExclusionList, onToggle }: ChoicesDialogProps) {
  const { close } = usePageHandle();
  return (
    <KuvoDialog title={title} onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      <div style={{ maxHeight: "60vh", overflowY: "auto" }}>
        <p style={{ marginBottom: 8 }}>{text}</p>
        {options.map(([kind, label]) => (
          <SwitchRow
            key={kind}
            label={label}
            isRedWhenOn={isExclusionList}
            value={selectedKinds.includes(kind)}
            onChange={(on) => unawaited(onToggle(kind, on), title)}
          />
        ))}
      </div>
    </KuvoDialog>
  );
}

/** Selects the kinds of events that the user gets no alerts for. */
export const EventsFilterDialog = observer(() => {
  // On means excluded: switching on "racing" adds it to the filter and so ends its alerts. Without
  // a loaded user, all switches show as off.
  const alerts = the("FirestoreHelper");
  return (
    <ChoicesDialog
      title="Filter out events"
      text="Choose which type of events you would like to filter OUT (you won't receive notifications from these)."
      options={excludableEventKindOptions}
      selectedKinds={alerts.user?.eventsFilter ?? []}
      isExclusionList
      onToggle={(kind, on) => (on ? alerts.addToEventsFilter(kind) : alerts.removeFromEventsFilter(kind))}
    />
  );
});

/** Selects the refills about which the user is alerted if they are still unused late in the day. */
export const RefillsRequestedDialog = observer(() => {
  // Here on means included, the reverse of the events dialog, so `isExclusionList` is left out.
  const alerts = the("FirestoreHelper");
  return (
    <ChoicesDialog
      title="Choose refills"
      text="Choose which unused refills types you'd like to be alerted about a couple of hours before the end of day in Zendra"
      options={refillKindOptions}
      selectedKinds={alerts.user?.refillsRequested ?? []}
      onToggle={(kind, on) => (on ? alerts.addToRefillsRequested(kind) : alerts.removeFromRefillsRequested(kind))}
    />
  );
});
