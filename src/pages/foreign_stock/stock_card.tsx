import {
  mdiCashCheck,
  mdiCashRemove,
  mdiClockOutline,
  mdiEyeOff,
  mdiInformationOutline,
  mdiPlaylistRemove,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { PricedStock } from "../../models/travel/foreign_stock_in.ts";
import { getShortCountryName } from "../../providers/foreign_stocks/stock_choices.ts";
import { type ForeignStockData, stockWebsiteNames } from "../../providers/foreign_stocks/stock_sources.ts";
import type { Flight } from "../../services/travel/flights.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { formatDollars, formatInteger } from "../../utils/numbers.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CardMenu, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import { getItemIcon } from "../../widgets/items/item_icon.ts";
import { Flag } from "../../widgets/travel/flag.tsx";
import type { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { explainTravelTimes, getJourney } from "./journey.ts";
import { hasRestockAlert, StockDetails } from "./stock_details.tsx";
import { formatAge, formatClockTime, formatTimeAgo } from "./time_texts.ts";

export interface StockProps {
  state: ForeignStockPageState;
  stock: PricedStock;
}
interface Props extends StockProps {
  /** Called when the user taps the flag to open the travel agency. */
  onFlagTap(shortTap: boolean): void;
}

/**
 * Card of one foreign stock. It is one large component because the whole list is rendered again with each filter
 * change.
 */
export const StockCard = observer(({ state, stock, onFlagTap }: Props) => {
  const stockChoices = the("ForeignStockChoices");
  const { key, name, countryFullName, quantity, lastUpdated } = stock;
  const { flight } = state;
  const { source } = state.stockData!;
  const loadCost = getFullLoadCost(state, stock);
  const cardTitle = `${name}, ${countryFullName}`;
  const hideActions = [
    { icon: mdiEyeOff, label: "Hide", color: "#1565C0", run: () => stockChoices.hideStock(stock) },
    {
      icon: mdiPlaylistRemove,
      label: "Blacklist",
      color: "#C62828",
      run: () => stockChoices.setItemHidden(stock.id, true),
    },
  ];
  const timeTexts = useClockValue((now) =>
    [...formatTravelTimes(stock, flight, now), ...formatDataAge(now - lastUpdated * 1000)].join("|"),
  );
  const [arrivalText, returnLabel, returnTimeText, arrivalClass, ageText = "", ageClass] = timeTexts.split("|");
  const openTravelAgency = (shortTap: boolean) => {
    if (loadCost) showLoadCostToast(loadCost);
    onFlagTap(shortTap);
  };
  return (
    <SwipeCard name={cardTitle} startActions={hideActions}>
      <ExpandableCard
        name={cardTitle}
        isOpen={state.isCardOpen(key)}
        onToggle={() => state.toggleCard(key)}
        className={hasRestockAlert(stock) ? "fs-card fs-watched" : "fs-card"}
        header={
          <>
            <TravelAgencyButton stock={stock} onTap={openTravelAgency} />
            <div className="fs-facts">
              <div className="fs-row">
                <Icon path={getItemIcon(stock.itemType)} className="k-quiet" />
                <h3 className="k-cut">{name}</h3>
                <b className={`fs-count ${quantity > 0 ? "k-green" : "k-red"}`}>x{formatInteger(quantity)}</b>
              </div>
              <div className="fs-row fs-when">
                {flight && the("SettingsProvider").showArrivalTime && (
                  <p className="fs-times">
                    there <b className={arrivalClass}>{arrivalText}</b>
                    {arrivalClass === "k-orange" && (
                      <IconButton
                        isSmall
                        size="s"
                        icon={mdiInformationOutline}
                        label="Why so late?"
                        className="k-orange"
                        onTap={() => showTravelTimesToast(stock, flight)}
                      />
                    )}{" "}
                    {returnLabel} <b>{returnTimeText}</b>
                  </p>
                )}
                <button
                  type="button"
                  className={`k-tap fs-age ${source === "cloud" ? "k-red" : ageClass}`}
                  aria-label={`Recorded ${formatTimeAgo(ageText)}`}
                  onClick={() => showDataAgeToast(ageText, source)}
                >
                  <Icon path={mdiClockOutline} />
                  {ageText === "" ? "now" : ageText.replace(/minutes?/, "min")}
                </button>
              </div>
              <div className="fs-row fs-money">
                {loadCost && <CashCheckButton state={state} loadCost={loadCost} />}
                <PriceAndProfit state={state} stock={stock} />
                <CardMenu name={cardTitle} actions={hideActions} />
              </div>
            </div>
          </>
        }
      >
        <StockDetails pageState={state} stock={stock} />
      </ExpandableCard>
    </SwipeCard>
  );
});

/** Returns the arrival time, the label and time of the return, and the CSS class of the arrival time. */
function formatTravelTimes({ country }: PricedStock, flight: Flight | null, now: number): string[] {
  if (!flight) return ["", "", "", ""];
  const { userPosition, isFlying, arrivalAt: arrival, returnAt: back } = getJourney(country, flight, now);
  const arrivalClass = userPosition === "here" ? "k-green" : userPosition === "elsewhere" || isFlying ? "k-orange" : "";
  // Labels the return time "home" if the user is in this country already. The other texts on the card then use
  // "return" for coming back to the country.
  const returnLabel = userPosition === "here" ? "home" : "back";
  return [
    userPosition === "here" && !isFlying ? "LANDED" : formatClockTime(arrival),
    returnLabel,
    formatClockTime(back),
    arrivalClass,
  ];
}
const showTravelTimesToast = (stock: PricedStock, flight: Flight) =>
  showToast({
    text: explainTravelTimes(getJourney(stock.country, flight, clock.now()), stock, flight.destination),
    seconds: 6,
  });

const halfHourMs = 1_800_000;

/** Returns the age of a stock report as text, and its color class: green below half an hour, red from two hours on. */
function formatDataAge(ms: number): string[] {
  const halfHours = ms / halfHourMs;
  return [formatAge(ms), halfHours >= 4 ? "k-red" : halfHours >= 1 ? "k-orange" : "k-green"];
}
function showDataAgeToast(age: string, source: ForeignStockData["source"]) {
  const ago = formatTimeAgo(age);
  if (source !== "cloud") {
    showToast({ text: `${stockWebsiteNames[source]} data recorded ${ago}`, color: toastColors.blue });
    return;
  }
  const text = `Main providers cannot be reached!

This is cached data last updated ${ago}

IMPORTANT: quantity and restock information might have changed since then!`;
  showToast({ text, color: toastColors.orange, seconds: 5 });
}

interface TravelAgencyButtonProps {
  stock: PricedStock;
  onTap(shortTap: boolean): void;
}

function TravelAgencyButton({ stock: { country, countryFullName }, onTap }: TravelAgencyButtonProps) {
  const longPressHandlers = useLongPress(() => onTap(false));
  return (
    <button
      type="button"
      className="k-tap fs-flag"
      aria-label={`Travel agency: ${countryFullName}`}
      onClick={() => onTap(true)}
      {...longPressHandlers}
    >
      <Flag country={countryFullName} width={36} />
      <small>{getShortCountryName(country)}</small>
    </button>
  );
}

/** The user's cash compared with the price of as many items as they can carry. */
interface FullLoadCost {
  cashOnHand: number;
  totalCost: number;
  missingMoney: number;
  stock: PricedStock;
  /** Amount and name of the items, e.g. "19 Plush Turtle". */
  loadDescription: string;
}

/** Returns the cost of a full load, or null if the user's cash is unknown. */
function getFullLoadCost({ userStatus, capacity }: ForeignStockPageState, stock: PricedStock): FullLoadCost | null {
  const cashOnHand = userStatus?.moneyOnhand ?? null;
  if (cashOnHand === null) return null;
  const totalCost = capacity * stock.cost;
  return {
    cashOnHand,
    totalCost,
    missingMoney: Math.max(0, totalCost - cashOnHand),
    stock,
    loadDescription: `${formatInteger(capacity)} ${stock.name}`,
  };
}
function showLoadCostToast({ totalCost, missingMoney, loadDescription }: FullLoadCost) {
  const neededText = `${formatDollars(totalCost)} necessary to buy ${loadDescription}`;
  const text = missingMoney
    ? `You DO NOT HAVE the ${neededText}. Add another ${formatDollars(missingMoney)}`
    : `You HAVE the ${neededText}`;
  showToast({ text, color: missingMoney ? toastColors.red : toastColors.green, seconds: 4 });
}

function CashCheckButton({ state, loadCost }: { state: ForeignStockPageState; loadCost: FullLoadCost }) {
  const { cashOnHand, totalCost, missingMoney, stock, loadDescription } = loadCost;
  if (!missingMoney) {
    const text = `You have the ${formatDollars(totalCost)} necessary to buy ${loadDescription}`;
    const showInfo = () => showToast({ text, color: toastColors.green, seconds: 4 });
    return <IconButton icon={mdiCashCheck} label={text} className="k-green fs-cash" onTap={showInfo} />;
  }
  const openVaultDialog = async () => {
    if (await the("Navigation").openDialog("TravelMoneyDialog", { missingMoney, totalCost }))
      state.refreshMoneyAfterVaultVisit();
  };
  const showInfo = () => {
    const affordableCount = Math.floor(cashOnHand / stock.cost);
    const affordableText =
      affordableCount === 0 ? "cannot buy a single" : `can only buy ${formatInteger(affordableCount)}`;
    const text = `You ${affordableText} ${stock.name} with the money you have.

You need ${formatDollars(missingMoney)} more (a total of ${formatDollars(totalCost)}) to buy ${formatInteger(state.capacity)}.`;
    const openVaultAction = { text: "Open Vault", run: () => unawaited(openVaultDialog, "vault") };
    showToast({ text, color: toastColors.orange, seconds: 6, action: openVaultAction, subject: "money for a journey" });
  };
  const label = `You need ${formatDollars(missingMoney)} more to buy ${loadDescription}`;
  return <IconButton icon={mdiCashRemove} label={label} className="k-orange fs-cash" onTap={showInfo} />;
}

const formatSignedAmount = (value: number) =>
  `${value > 0 ? "+" : "-"}$${formatProfit(Math.abs(value)).replace(/\.0$/, "")}`;

function PriceAndProfit({ state: { capacity, itemsById }, stock }: StockProps) {
  const { id, cost, value, profitPerHour } = stock;
  return (
    <>
      <span className="fs-figures">
        <b>{formatDollars(cost)}</b>
        <small className="k-quiet">({formatDollars(cost * capacity)})</small>
      </span>
      {itemsById?.has(String(id)) && (
        <span className={`fs-figures ${value > 0 ? "k-green" : "k-red"}`}>
          <b>{formatSignedAmount(value)}</b>
          <small>({formatSignedAmount(profitPerHour * capacity)}/hour)</small>
        </span>
      )}
    </>
  );
}
