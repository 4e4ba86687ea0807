/*
 * Shows what is known about a stock beyond its card: when to fly, when it may be restocked, how
 * fast it sells, and which bars and cooldowns a trip would waste. The page state supplies the
 * sales history, and nothing but a placeholder or message is shown until it is there. From
 * history, latest flight and current time the travel section derives a journey, then advice for
 * it, and passes these on to the reminder button and the waste checks. The restock alert is
 * separate: it is kept with the user's cloud data and also determines how the card is marked.
 */
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../config/registry.ts";
import { getStockAlertKey, type PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { platform } from "../../platform/platform.ts";
import { showMainSwitchOffWarning } from "../../providers/notifications/alert_switch.ts";
import { requestNotificationPermissionOnce, showAlertWasSetToast } from "../../providers/notifications/alert_toasts.ts";
import { getDepartureReminderId } from "../../services/travel/delayed_departures.ts";
import { formatHoursAndMinutes } from "../../services/travel/flights.ts";
import { getItemsSoldPerSecond, predictRestock, type StockHistory } from "../../services/travel/restocks.ts";
import { clock } from "../../utils/clock.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { lazyView } from "../../widgets/common/lazy_view.tsx";
import { ReminderToggle } from "../../widgets/common/reminder_toggle.tsx";
import { CardErrorMessage, LoadingSkeleton } from "../../widgets/common/status_messages.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import type { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import {
  type BarOrCooldownWasteCheck,
  type EarliestJourney,
  type FlightTimingAdvice,
  getArrivalTextUnlessAtHome,
  getBarAndCooldownWasteChecks,
  getEarliestJourney,
  getFlightTimingAdvice,
  getWasteChecksIfDepartingNow,
} from "./journey.ts";
import { formatClockTimeAndRelativeDay, formatTimeWithDateIfFar } from "./time_texts.ts";

/**
 * Loads the chart's module, and with it the chart library, only when it is needed.
 */
const StockChart = lazyView(() => import("./stock_chart.tsx"));

interface StockProps {
  pageState: ForeignStockPageState;
  stock: PricedStock;
}

/** Travel advice, expected restock and sales history of a stock, shown in its open card. */
export const StockDetails = observer(({ pageState, stock }: StockProps) => {
  // Falsy while loading, otherwise "none", "failed" or the history itself. The checks below must
  // rule out the first three before anything reads its fields.
  const history = pageState.getHistoryIfLoaded(stock.key);
  if (!platform().config.hasCloud) {
    return <p className="k-quiet">Forecasts need a server that this app doesn't have.</p>;
  }
  if (!history) return <LoadingSkeleton rows={4} />;
  if (history === "none") {
    return (
      <p className="k-orange">
        There's no further information for this item yet! Either it is very rare, or too few players have reported it.
      </p>
    );
  }
  if (history === "failed") {
    return <CardErrorMessage text="There is an issue contacting the server, please try again later" />;
  }
  return (
    <>
      <TravelAndRestockSection pageState={pageState} stock={stock} history={history} />
      <StockChart samples={history.samples} />
      <DetailLine name="Depletion rate">
        {stock.quantity > 0 ? formatHourlyDepletionRate(history) : "unknown"}
      </DetailLine>
      <RestockAlertSwitch stock={stock} />
    </>
  );
});

function formatHourlyDepletionRate(history: StockHistory): string {
  // Rounds down to whole items: 0.01 per second makes 36 per hour, while 0.0002 makes 0.72 and
  // thus 0. Such a slow rate is shown as "unknown", not as 0.
  const hourlyRate = Math.floor(getItemsSoldPerSecond(history) * 3600);
  return hourlyRate > 0 ? `${formatInteger(hourlyRate)}/hour` : "unknown";
}

const DetailLine = ({ name, tone = "", children }: { name: string; tone?: string; children: ReactNode }) => (
  <p className="fs-line">
    {name}: <b className={tone}>{children}</b>
  </p>
);

/** Labels and color classes for the reliability of a restock forecast, each with the minimum in percent. */
const restockReliabilityLevels = [
  [80, "high", "k-green"],
  [66, "medium-high", "k-green"],
  [33, "medium", "k-orange"],
  [0, "low", "k-red"],
] as const;

const weekMs = 7 * 86_400_000;

/**
 * A forecast more than a week ahead is treated like none at all. An overdue restock gets a vague
 * text, because its predicted time is no longer useful.
 */
function formatNextRestock(history: StockHistory, now: number): string {
  const nextRestock = predictRestock(history, now);
  if (!nextRestock || nextRestock.at - now > weekMs) return "unknown";
  return nextRestock.isOverdue ? "anytime soon" : formatClockTimeAndRelativeDay(nextRestock.at);
}

/** Shows when to fly to the stock, its next restock, and which bars and cooldowns run out before the return. */
const TravelAndRestockSection = observer(({ pageState, stock, history }: StockProps & { history: StockHistory }) => {
  // Renders again every ten seconds, which is enough for texts that show minutes.
  useClockValue((now) => Math.floor(now / 10_000));
  // All forecasts of one render use this same time, so that they agree with each other. The value
  // of the hook above is ignored: it only triggers the rendering.
  const now = clock.now();
  const { userStatus, latestFlight } = pageState;
  const { averageSoldOutSeconds, restockReliability } = history;
  // Takes the first level whose minimum is reached, so the levels must stay in descending order. A
  // reliability of 70 fails 80 but reaches 66 and gives "medium-high". The last minimum of 0
  // ensures a match for values from 0 up.
  const [, reliabilityLabel, tone] = restockReliabilityLevels.find(
    ([minReliability]) => restockReliability >= minReliability,
  )!;
  // Without a known flight there is neither journey nor advice, and the parts that depend on them
  // are left out. The restock lines remain.
  const journey = latestFlight && getEarliestJourney(stock.country, latestFlight, now);
  const advice = journey && getFlightTimingAdvice(stock, journey, history, now);
  // The place after landing is also "home" for a user still flying there, so the flight must be
  // ruled out too. Only a user who can take off now gets departure advice. Others read why they
  // would arrive later.
  const isUserHome = journey?.locationAfterLanding === "home" && !journey.isUserFlying;
  return (
    <>
      {journey && advice && (
        <div className="fs-advice">
          {isUserHome ? (
            <DepartureAdvice stock={stock} advice={advice} />
          ) : (
            <div className="k-line">
              <p className="fs-why k-grow">{getArrivalTextUnlessAtHome(journey, stock, latestFlight.destination)}</p>
              <DepartureReminderButton stock={stock} takeOffAt={null} />
            </div>
          )}
          {advice.soldOutTimeText && <p>{advice.soldOutTimeText}</p>}
        </div>
      )}
      {stock.quantity === 0 && (
        <DetailLine name="Next restock might happen at" tone={averageSoldOutSeconds > 0 ? tone : ""}>
          {formatNextRestock(history, now)}
        </DetailLine>
      )}
      <DetailLine name="Average restock time">
        {averageSoldOutSeconds < 1 ? "unknown" : formatHoursAndMinutes(averageSoldOutSeconds * 1000)}
      </DetailLine>
      {averageSoldOutSeconds > 0 && (
        <DetailLine name="Reliability" tone={tone}>
          {reliabilityLabel}
        </DetailLine>
      )}
      {userStatus && journey && the("SettingsProvider").showBarsCooldownAnalysis && (
        <>
          <BarAndCooldownWasteSection
            title="immediate departure"
            checks={getWasteChecksIfDepartingNow(userStatus, journey, now)}
          />
          {isUserHome && advice?.takeOffAt && (
            <BarAndCooldownWasteSection
              title={`delayed departure: ${formatTimeWithDateIfFar(advice.takeOffAt)}`}
              checks={filterWastedBarsAndCooldowns(
                getBarAndCooldownWasteChecks(userStatus, getDelayedReturnAt(journey, advice.takeOffAt), now),
              )}
            />
          )}
        </>
      )}
    </>
  );
});

/**
 * Counts the flight there and back without any stay. Taking off at 10:00 with a one-way flight of
 * 2 hours gives a return at 14:00.
 */
const getDelayedReturnAt = ({ oneWayFlightMs }: EarliestJourney, takeOffAt: number) => takeOffAt + 2 * oneWayFlightMs;
/**
 * Used for the delayed departure only, whose list is thereby limited to what would be wasted. The
 * list for an immediate departure isn't filtered.
 */
const filterWastedBarsAndCooldowns = (checks: BarOrCooldownWasteCheck[]) => checks.filter(({ isWasted }) => isWasted);

/**
 * "No affectation" appears both for an empty list and for one without waste. In the second case it
 * follows the green lines.
 */
const BarAndCooldownWasteSection = ({ title, checks }: { title: string; checks: BarOrCooldownWasteCheck[] }) => (
  <div className="fs-checks">
    <p className="k-quiet">Bars/cooldowns ({title}):</p>
    {checks.map(({ text, isWasted }) => (
      <p key={text} className={isWasted ? "k-orange" : "k-green"}>
        {text}
      </p>
    ))}
    {!checks.some(({ isWasted }) => isWasted) && <p className="k-green">No affectation</p>}
  </div>
);

/**
 * The lead text may be empty, but the arrival time is always given. The take-off time goes to the
 * button, which decides for itself whether to appear.
 */
const DepartureAdvice = ({ stock, advice }: { stock: PricedStock; advice: FlightTimingAdvice }) => {
  const { text, isSoldOutRisk, takeOffAt, arrivalAt } = advice;
  return (
    <div className="k-line">
      <div className="k-grow">
        {text && <b className={`fs-lead ${isSoldOutRisk ? "k-orange" : ""}`}>{text}</b>}
        <p className="fs-there">You will be there at {formatTimeWithDateIfFar(arrivalAt)}</p>
      </div>
      <DepartureReminderButton stock={stock} takeOffAt={takeOffAt} />
    </div>
  );
};

/**
 * Button for a reminder to take off. A set reminder can always be cancelled, even if waiting is no longer useful: it
 * may be an alarm that rings at night.
 */
const DepartureReminderButton = observer(({ stock, takeOffAt }: { stock: PricedStock; takeOffAt: number | null }) => {
  const { country, id: itemId, name: itemName } = stock;
  // The id is built from country and item alone, so a reminder is still found when the advised
  // time has changed.
  const isReminderSet = the("DepartureReminders").reminders.isReminderSet(getDepartureReminderId({ country, itemId }));
  // With no time to wait for, the button has a purpose only if there is a reminder to cancel.
  if (takeOffAt === null && !isReminderSet) return null;
  const openReminderDialog = () => {
    // A set reminder can be opened without an advised take-off time. The dialog still needs a
    // time, so it gets the current one.
    const departureTime = takeOffAt ?? clock.now();
    return the("Navigation").openDialog("DelayedTravelDialog", { departureTime, country, itemId, itemName });
  };
  return (
    <ReminderToggle
      notificationType="alarm"
      isSet={isReminderSet}
      accessibleName={`Remind me to leave for ${itemName}`}
      caption="Remind me"
      onTap={() => unawaited(openReminderDialog, "delayed departure")}
    />
  );
});

const RestockAlertSwitch = observer(({ stock }: { stock: PricedStock }) => {
  const alerts = the("FirestoreHelper");
  const alertKey = getStockAlertKey(stock);
  const toggleRestockAlert = async (on: boolean) => {
    // Asks before waiting for the save, while the tap is still being handled, because browsers may
    // refuse such a prompt without a user action. Switching off needs no permission.
    if (on) requestNotificationPermissionOnce();
    // Stores the time at which the alert was switched on. Null removes the entry, which is what
    // the check for an alert relies on.
    const isSaved = await alerts.updateActiveRestockAlerts({ [alertKey]: on ? clock.now() : null });
    // Shows no message if the user has switched the alert off again during the request.
    if (!isSaved || !on || !hasRestockAlert(stock)) return;
    // An alert has an effect only together with the main switch for restock notifications. If that
    // is on, success is confirmed, otherwise the warning below is shown.
    if (alerts.user?.foreignRestockNotification) {
      const alertSetToast = { text: `Restock alert for ${stock.name} set`, color: toastPalette.green, seconds: 5 };
      // Passes a function, not a result, so that the alert's state is looked up when it is called.
      showAlertWasSetToast("notification", alertSetToast, async () => hasRestockAlert(stock));
      return;
    }
    const restockMainSwitch = {
      name: "Foreign stocks",
      // Read through a function so that the warning can follow the switch and vanish once it is
      // turned on. A missing user counts as off.
      isAlertOn: () => alerts.user?.foreignRestockNotification === true,
      setAlertOn: alerts.subscribeToForeignRestockNotification,
    };
    showMainSwitchOffWarning(restockMainSwitch, {
      text: "Your restocks notifications are OFF, remember to activate them in the Alerts section!",
      subject: "restock alerts",
    });
  };
  return (
    <div className="fs-alert">
      <SwitchRow
        label={<b>Restock alert (auto)</b>}
        help={`Get notified whenever ${stock.name} is restocked in ${stock.countryFullName}`}
        value={hasRestockAlert(stock)}
        onChange={(on) => unawaited(toggleRestockAlert(on), "restock alert")}
      />
    </div>
  );
});

/**
 * Only the presence of the key counts, not the stored time. Without a user or any alerts the
 * lookup runs on an empty object and gives false. Inside an observer this lookup also makes the
 * component render again when the user's alerts change.
 */
export const hasRestockAlert = (stock: PricedStock): boolean =>
  getStockAlertKey(stock) in (the("FirestoreHelper").user?.restockActiveAlerts ?? {});
