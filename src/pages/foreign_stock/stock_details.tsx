import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import { the } from "../../config/registry.ts";
import { getStockAlertName, type PricedStock } from "../../models/travel/foreign_stock_in.ts";
import {
  requestNotificationPermission,
  showAlertSetToast,
  warnIfMainSwitchOff,
} from "../../providers/notifications/alert_toasts.ts";
import { getDepartureReminderId } from "../../services/travel/delayed_departures.ts";
import { formatTimeLeft } from "../../services/travel/flights.ts";
import { getDepletionRate, predictRestock, type StockHistory } from "../../services/travel/restocks.ts";
import { clock } from "../../utils/clock.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AlertToggle } from "../../widgets/common/alert_toggle.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { lazyView } from "../../widgets/common/lazy_view.tsx";
import { CardErrorMessage, Skeleton } from "../../widgets/common/states.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import type { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { type Advice, adviseOn, type Check, checkBars, checkNow, explain, type Journey, journeyTo } from "./journey.ts";
import { hourAndDaysText, hourAndDayText } from "./time_texts.ts";

const StockChart = lazyView(() => import("./stock_chart.tsx"));

interface Props {
  state: ForeignStockPageState;
  stock: PricedStock;
}

/** When to fly for it, and how it came and went of late. */
export const StockDetails = observer(({ state, stock }: Props) => {
  const past = state.pastOf(stock.key);
  if (!past) return <Skeleton rows={4} />;
  if (past === "none") {
    return (
      <p className="k-orange">
        There's no further information for this item yet! Either it is very rare, or too few players have told of it.
      </p>
    );
  }
  if (past === "failed") {
    return <CardErrorMessage text="There is an issue contacting the server, please try again later" />;
  }
  return (
    <>
      <Plans state={state} stock={stock} past={past} />
      <StockChart samples={past.samples} />
      <Line name="Depletion rate">{soldText(past)}</Line>
      <RestockAlert stock={stock} />
    </>
  );
});

function soldText(past: StockHistory): string {
  const rate = Math.floor(getDepletionRate(past) * 3600);
  return rate > 0 ? `${formatInteger(rate)}/hour` : "unknown";
}

const Line = ({ name, tone = "", children }: { name: string; tone?: string; children: ReactNode }) => (
  <p className="fs-line">
    {name}: <b className={tone}>{children}</b>
  </p>
);

/** From so many percent on. */
const reliabilities = [
  [80, "high", "k-green"],
  [66, "medium-high", "k-green"],
  [33, "medium", "k-orange"],
  [0, "low", "k-red"],
] as const;

const weekMs = 7 * 86_400_000;

function restockText(past: StockHistory, now: number): string {
  const next = predictRestock(past, now);
  if (!next || next.at - now > weekMs) return "unknown";
  return next.isOverdue ? "anytime soon" : hourAndDaysText(next.at);
}

const Plans = observer(({ state, stock, past }: Props & { past: StockHistory }) => {
  // Nothing of it is told by the second.
  useClockValue((now) => Math.floor(now / 10_000));
  const now = clock.now();
  const { own, flight } = state;
  const { average, reliability } = past;
  const [, reliable, tone] = reliabilities.find(([from]) => reliability >= from)!;
  const journey = flight && journeyTo(stock.country, flight, now);
  const advice = journey && adviseOn(stock.quantity, journey, past, now);
  const isHome = journey?.from === "home" && !journey.isFlying;
  return (
    <>
      {journey && advice && (
        <div className="fs-advice">
          {isHome ? (
            <AtHome stock={stock} advice={advice} />
          ) : (
            <div className="k-line">
              <p className="fs-why k-grow">{explain(journey, stock, flight.destination)}</p>
              <BoardingCall stock={stock} leaveAt={null} />
            </div>
          )}
          {advice.more && <p>{advice.more}</p>}
        </div>
      )}
      {stock.quantity === 0 && (
        <Line name="Next restock might happen at" tone={average > 0 ? tone : ""}>
          {restockText(past, now)}
        </Line>
      )}
      <Line name="Average restock time">{average < 1 ? "unknown" : formatTimeLeft(average * 1000)}</Line>
      {average > 0 && (
        <Line name="Reliability" tone={tone}>
          {reliable}
        </Line>
      )}
      {own && journey && the("SettingsProvider").showBarsCooldownAnalysis && (
        <>
          <Checks title="immediate departure" checks={checkNow(own, journey, now)} />
          {isHome && advice?.leaveAt && (
            <Checks
              title={`delayed departure: ${hourAndDayText(advice.leaveAt)}`}
              checks={wastes(checkBars(own, delayedReturn(journey, advice.leaveAt), now))}
            />
          )}
        </>
      )}
    </>
  );
});

const delayedReturn = ({ oneWayMs }: Journey, leaveAt: number) => leaveAt + 2 * oneWayMs;
const wastes = (checks: Check[]) => checks.filter(({ isWaste }) => isWaste);

const Checks = ({ title, checks }: { title: string; checks: Check[] }) => (
  <div className="fs-checks">
    <p className="k-quiet">Bars/cooldowns ({title}):</p>
    {checks.map(({ text, isWaste }) => (
      <p key={text} className={isWaste ? "k-orange" : "k-green"}>
        {text}
      </p>
    ))}
    {!checks.some(({ isWaste }) => isWaste) && <p className="k-green">No affectation</p>}
  </div>
);

const AtHome = ({ stock, advice }: { stock: PricedStock; advice: Advice }) => {
  const { text, isCaution, leaveAt, thereAt } = advice;
  return (
    <div className="k-line">
      <div className="k-grow">
        {text && <b className={`fs-lead ${isCaution ? "k-orange" : ""}`}>{text}</b>}
        <p className="fs-there">You will be there at {hourAndDayText(thereAt)}</p>
      </div>
      <BoardingCall stock={stock} leaveAt={leaveAt} />
    </div>
  );
};

/** One that is set can be cancelled, also when there is nothing to wait for any more: it may be an alarm at night. */
const BoardingCall = observer(({ stock, leaveAt }: { stock: PricedStock; leaveAt: number | null }) => {
  const { country, id: itemId, name: itemName } = stock;
  const isSet = the("DepartureReminders").reminders.isSet(getDepartureReminderId({ country, itemId }));
  if (leaveAt === null && !isSet) return null;
  const plan = () => {
    const departureTime = leaveAt ?? clock.now();
    return the("Navigation").openDialog("DelayedTravelDialog", { departureTime, country, itemId, itemName });
  };
  return (
    <AlertToggle
      kind="alarm"
      isSet={isSet}
      label={`Remind me to leave for ${itemName}`}
      caption="Remind me"
      onTap={() => unawaited(plan, "delayed departure")}
    />
  );
});

const RestockAlert = observer(({ stock }: { stock: PricedStock }) => {
  const alerts = the("FirestoreHelper");
  const key = getStockAlertName(stock);
  const change = async (on: boolean) => {
    if (on) requestNotificationPermission();
    const isDone = await alerts.updateActiveRestockAlerts({ [key]: on ? clock.now() : null });
    // By now the player may have switched it off again.
    if (!isDone || !on || !isWatched(stock)) return;
    if (alerts.user?.foreignRestockNotification) {
      const toast = { text: `Restock alert for ${stock.name} set`, color: toastColors.green, seconds: 5 };
      showAlertSetToast("notification", toast, async () => isWatched(stock));
      return;
    }
    const restocks = {
      name: "Foreign stocks",
      isOn: () => alerts.user?.foreignRestockNotification === true,
      change: alerts.subscribeToForeignRestockNotification,
    };
    warnIfMainSwitchOff(restocks, {
      text: "Your restocks notifications are OFF, remember to activate them in the Alerts section!",
      subject: "restock alerts",
    });
  };
  return (
    <div className="fs-alert">
      <SwitchRow
        label={<b>Restock alert (auto)</b>}
        help={`Get notified whenever ${stock.name} is restocked in ${stock.countryFullName}`}
        value={isWatched(stock)}
        onChange={(on) => unawaited(change(on), "restock alert")}
      />
    </div>
  );
});

export const isWatched = (stock: PricedStock): boolean =>
  getStockAlertName(stock) in (the("FirestoreHelper").user?.restockActiveAlerts ?? {});
