/*
 * Builds simulated flights and races and hands them to the platform's live updates, so that these
 * can be checked without a real trip or race. Each tester turns its chosen scenario into a
 * function that creates an update. The shared pair of buttons calls that function when Start is
 * pressed, so the countdown begins at the press and not when the page was drawn. End needs only
 * the kind. Both testers stay mounted while one of them is hidden, so switching between Travel and
 * Racing keeps what was entered in each.
 */
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import type { LiveUpdate, LiveUpdateKind } from "../../platform/live_updates.ts";
import { platform } from "../../platform/platform.ts";
import { createRacingUpdate } from "../../providers/live_updates/racing_update.ts";
import { createTravelUpdate, type TripDirection } from "../../providers/live_updates/travel_update.ts";
import type { RacingLivePhase } from "../../services/racing_texts.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { DeviceNotificationsRow } from "../../widgets/notifications/device_notifications_row.tsx";

const travelDirectionOptions: readonly (readonly [TripDirection, string])[] = [
  ["outbound", "Traveling abroad"],
  ["returnToZendra", "Returning to Zendra"],
  ["repatriation", "Repatriating from hospital"],
];

/** Flights to simulate: label, description, and seconds until the landing. */
const travelScenarios = [
  ["Already landed", "Simulates the message after touchdown.", 0],
  ["Final approach (< 1 min)", "Matches the less-than-a-minute warning.", 45],
  ["Landing in 1 minute", "Uses the one minute remaining wording.", 75],
  ["Landing in ~5 minutes", "Typical mid-flight alert with a few minutes to go.", 300],
  ["Landing in ~15 minutes", "Longer lead time for extended flights.", 900],
] as const;

/** Races to simulate. `seconds`: time until the race starts or ends; null if that is unknown or the race is over. */
const raceScenarios: readonly (readonly [
  label: string,
  description: string,
  phase: RacingLivePhase,
  seconds: number | null,
])[] = [
  ["Start time pending", "Simulates the waiting state without a reliable countdown yet.", "waiting", null],
  ["Race starts in 1 minute", "Preview the waiting state shortly before the race begins.", "waiting", 75],
  ["Race starts in ~10 minutes", "Longer pre-race countdown used to test promoted ongoing behavior.", "waiting", 600],
  ["Race ends in ~2 minutes", "Active racing countdown with the chronometer already running.", "racing", 120],
  ["Race finished", "Terminal state useful for verifying the completed styling.", "finished", null],
];

/**
 * Makes select options whose value is the position in the list: the second flight becomes [1,
 * "Final approach (< 1 min)"]. The testers use that number to look the scenario up again, so
 * options and lookup have to use the same list.
 */
const createScenarioOptions = (scenarios: readonly (readonly [string, ...unknown[]])[]) =>
  scenarios.map(([label], index) => [index, label] as const);

const liveUpdateKindOptions = [
  ["travel", "Travel"],
  ["racing", "Racing"],
] as const;

/** Lets the user try out live updates (notifications with a countdown) with simulated flights and races. */
export function LiveUpdatesTester() {
  const [kind, setKind] = useState<LiveUpdateKind>("travel");
  return (
    <div className="k-form al-guide">
      <p>Use this tester to confirm Travel and Racing Live Updates are working on this device.</p>
      <div className="al-device">
        <DeviceNotificationsRow isHiddenWhenOn />
      </div>
      <p className="al-picks">
        {liveUpdateKindOptions.map(([one, text]) => (
          <button key={one} type="button" className="k-tap" aria-pressed={one === kind} onClick={() => setKind(one)}>
            {text}
          </button>
        ))}
      </p>
      <div hidden={kind !== "travel"}>
        <TravelTester />
      </div>
      <div hidden={kind !== "racing"}>
        <RacingTester />
      </div>
    </div>
  );
}

function TravelTester() {
  const [foreignLocation, setForeignLocation] = useState("Mexico");
  const [direction, setDirection] = useState<TripDirection>("outbound");
  // Starts with the final approach, 45 seconds before landing, which agrees with the arrival
  // switch being off at first.
  const [scenarioIndex, setScenarioIndex] = useState(1);
  const [hasArrived, setHasArrived] = useState(false);
  const [, description, seconds] = travelScenarios[scenarioIndex]!;
  const createUpdate = () => {
    // An empty field, or one with nothing but spaces, falls back to Mexico, so an update is never
    // built with a blank country.
    const foreignCountry = foreignLocation.trim() || "Mexico";
    // A flight marked as arrived lands at this very moment, whatever time the scenario has left.
    const arrivalSeconds = clock.getEpochSeconds() + (hasArrived ? 0 : seconds);
    // Places the departure in the past, so that the trip is already under way. With 45 seconds
    // left the trip lasts 645 seconds and began 600 seconds ago; if it is marked as arrived, it
    // began 645 seconds ago and ends now. The scenario with 0 seconds gets a trip of 1800 seconds
    // instead.
    const departureSeconds = arrivalSeconds - (seconds > 0 ? seconds + 600 : 1800);
    // Returning and repatriation both lead to Zendra. The foreign place is still passed on as the
    // country in these cases.
    const destination = direction === "outbound" ? foreignCountry : "Zendra";
    return createTravelUpdate({
      direction,
      destination,
      foreignCountry,
      departureTimestamp: departureSeconds,
      landingTimestamp: arrivalSeconds,
    });
  };
  return (
    <>
      <TextField
        fullWidth
        label="Foreign location"
        helperText="Used as the destination when traveling abroad or as the origin when returning to Zendra."
        placeholder="Mexico"
        value={foreignLocation}
        onChange={(event) => setForeignLocation(event.target.value)}
        slotProps={{ htmlInput: { autoCapitalize: "words", enterKeyHint: "done" } }}
      />
      <SelectRow
        label="Direction"
        value={direction}
        options={travelDirectionOptions}
        onChange={(one) => setDirection(one)}
      />
      <SelectRow
        label="Scenario"
        value={scenarioIndex}
        options={createScenarioOptions(travelScenarios)}
        onChange={(index) => {
          setScenarioIndex(index);
          // Brings the switch in line with the new scenario and overrides what the user set by
          // hand: the entry with 0 seconds turns it on, the others turn it off. The user can still
          // flip it afterwards.
          setHasArrived(travelScenarios[index]![2] === 0);
        }}
        help={description}
      />
      <SwitchRow
        label="Mark session as arrived"
        help="Useful to preview the landed state and capsule copy."
        value={hasArrived}
        onChange={setHasArrived}
      />
      <StartAndEndButtons kind="travel" nameInToasts="Live Update" createUpdate={createUpdate} />
    </>
  );
}

function RacingTester() {
  const [scenarioIndex, setScenarioIndex] = useState(1);
  const [, description, phase, seconds] = raceScenarios[scenarioIndex]!;
  // The clock is read on each call, so a second press of Start counts from its own time. The
  // result text is passed along in every phase, not just for a finished race.
  const createUpdate = () => createRacingUpdate({ phase, seconds, result: "You came 3rd of 6 racers" }, clock.now());
  return (
    <>
      <p>Use this builder to force local Racing Live Updates without waiting for a real race state.</p>
      <SelectRow
        label="Scenario"
        value={scenarioIndex}
        options={createScenarioOptions(raceScenarios)}
        onChange={(index) => setScenarioIndex(index)}
        help={description}
      />
      <StartAndEndButtons kind="racing" nameInToasts="Racing Live Update" createUpdate={createUpdate} />
    </>
  );
}

interface StartAndEndButtonsProps {
  kind: LiveUpdateKind;
  nameInToasts: string;
  /**
   * Called once for each press of Start. It should compute its times anew, because an update made
   * earlier would have a countdown that has partly run out.
   */
  createUpdate(): LiveUpdate;
}

function StartAndEndButtons({ kind, nameInToasts, createUpdate }: StartAndEndButtonsProps) {
  const [isBusy, setIsBusy] = useState(false);
  const [lastRequestText, setLastRequestText] = useState("");
  // Runs a request and shows the text it resolves to. If the request fails, the cause goes to the
  // log and the user sees only the general message.
  const runWithToast = async (request: () => Promise<string>, errorMessage: string) => {
    setIsBusy(true);
    try {
      showToast({ text: await request(), subject: nameInToasts });
    } catch (error) {
      log(`${nameInToasts}: ${errorText(error)}`);
      showToast({ text: errorMessage, subject: nameInToasts });
    }
    // Reached after success and after a failed request alike, because the catch above doesn't
    // throw the error again. Without this, Start would stay disabled.
    setIsBusy(false);
  };
  const startLiveUpdate = async () => {
    // The test mark comes after the spread, so it wins over a value that the created update might
    // bring along.
    const status = await platform().liveUpdates.show(kind, { ...createUpdate(), isTest: true });
    // Shows whatever status the platform returns. Only a thrown error counts as a failure here, so
    // this line is where an unexpected status can be noticed.
    setLastRequestText(`Last request: ${status.toUpperCase()}`);
    return `Mock ${nameInToasts} ${status}`;
  };
  const endLiveUpdate = async () => {
    await platform().liveUpdates.end(kind);
    // Cleared only once ending has worked; after an error the last status stays visible.
    setLastRequestText("");
    return `${nameInToasts} ended`;
  };
  return (
    <>
      <p className="k-line">
        <Button
          variant="contained"
          disabled={isBusy}
          onClick={() => unawaited(runWithToast(startLiveUpdate, `Unable to start ${nameInToasts}`), nameInToasts)}
        >
          {isBusy ? "Starting..." : "Start"}
        </Button>
        <Button onClick={() => unawaited(runWithToast(endLiveUpdate, `Error ending ${nameInToasts}`), nameInToasts)}>
          End
        </Button>
      </p>
      {lastRequestText && <p className="k-quiet k-t12">{lastRequestText}</p>}
    </>
  );
}
