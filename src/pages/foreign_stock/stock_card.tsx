/*
 * Renders the card of one foreign stock: flag button, quantity, travel times, age of the data,
 * price and profit, with the details inside when it is open. Times and colors are recomputed from
 * the clock, while the stock, flight and cash come from the page state. The cash comparison is
 * made once per render and shared by the flag's toast and the cash button. Taps lead to toasts,
 * the vault dialog or the caller's onFlagTap, and the swipe actions hide the stock through the
 * registered stock choices.
 */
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
import type { LatestFlight } from "../../services/travel/flights.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { formatDollars, formatInteger } from "../../utils/numbers.ts";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import { getItemTypeIcon } from "../../widgets/items/item_icon.ts";
import { Flag } from "../../widgets/travel/flag.tsx";
import type { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { getArrivalTextUnlessAtHome, getEarliestJourney } from "./journey.ts";
import { hasRestockAlert, StockDetails } from "./stock_details.tsx";
import { appendAgo, formatAgeUnlessUnderMinute, formatClockTime } from "./time_texts.ts";

export interface StockProps {
  pageState: ForeignStockPageState;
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
export const StockCard = observer(({ pageState, stock, onFlagTap }: Props) => {
  const stockChoices = the("ForeignStockChoices");
  const { key, name, countryFullName, quantity, lastUpdated } = stock;
  const { latestFlight } = pageState;
  // The page must have loaded its stock data before it renders any card, because nothing here
  // handles null.
  const { source } = pageState.stockData!;
  // Null while the user's cash is unknown. The cash button is then left out, and a tap on the flag
  // shows no toast.
  const capacityCost = getCapacityCostAndCash(pageState, stock);
  const cardTitle = `${name}, ${countryFullName}`;
  const hideActions = [
    { icon: mdiEyeOff, label: "Hide", color: "#1565C0", run: () => stockChoices.hideStock(stock) },
    {
      icon: mdiPlaylistRemove,
      label: "Blacklist",
      color: "#C62828",
      // Passes only the item's id, whereas hiding passes the whole stock with its country.
      run: () => stockChoices.setItemHiddenEverywhere(stock.id, true),
    },
  ];
  // Joins all six texts into one string because strings compare by content, while a new array
  // would count as changed at each tick. The texts must not contain "|" themselves, or the split
  // below would shift them.
  const timeTexts = useClockValue((now) =>
    [
      ...getTravelTimeTextsAndClass(stock, latestFlight, now),
      ...getAgeTextAndColorClass(now - lastUpdated * 1000),
    ].join("|"),
  );
  // The order must match the arrays joined above: four travel texts, then the age and its class.
  // Empty texts keep their place, since splitting "||||5 minutes|k-green" still gives six parts.
  const [arrivalText, returnLabel, returnTimeText, arrivalClass, ageText = "", ageClass] = timeTexts.split("|");
  // The toast comes first and doesn't block: the flag's callback runs whether or not the cash
  // suffices, and also if it is unknown.
  const openTravelAgency = (shortTap: boolean) => {
    if (capacityCost) showCashCheckToast(capacityCost);
    onFlagTap(shortTap);
  };
  return (
    <SwipeCard name={cardTitle} startActions={hideActions}>
      <ExpandableCard
        accessibleName={cardTitle}
        isOpen={pageState.isCardOpen(key)}
        onToggle={() => pageState.toggleCard(key)}
        className={hasRestockAlert(stock) ? "fs-card fs-watched" : "fs-card"}
        header={
          <>
            <TravelAgencyButton stock={stock} onTap={openTravelAgency} />
            <div className="fs-facts">
              <div className="fs-row">
                <Icon path={getItemTypeIcon(stock.itemType)} className="k-quiet" />
                <h3 className="k-cut">{name}</h3>
                <b className={`fs-count ${quantity > 0 ? "k-green" : "k-red"}`}>x{formatInteger(quantity)}</b>
              </div>
              <div className="fs-row fs-when">
                {latestFlight && the("SettingsProvider").showArrivalTime && (
                  <p className="fs-times">
                    there <b className={arrivalClass}>{arrivalText}</b>
                    {arrivalClass === "k-orange" && (
                      <IconButton
                        isSmall
                        iconSize="s"
                        icon={mdiInformationOutline}
                        label="Why so late?"
                        className="k-orange"
                        onTap={() => pageState.showPageToast(createTravelExplanationToast(stock, latestFlight))}
                      />
                    )}{" "}
                    {returnLabel} <b>{returnTimeText}</b>
                  </p>
                )}
                <button
                  type="button"
                  className={`k-tap fs-age ${source === "cloud" ? "k-red" : ageClass}`}
                  aria-label={`Recorded ${appendAgo(ageText)}`}
                  onClick={() => pageState.showPageToast(createDataAgeToast(ageText, source))}
                >
                  <Icon path={mdiClockOutline} />
                  {ageText === "" ? "now" : ageText.replace(/minutes?/, "min")}
                </button>
              </div>
              <div className="fs-row fs-money">
                {capacityCost && <CashCheckButton pageState={pageState} capacityCost={capacityCost} />}
                <PriceAndProfit pageState={pageState} stock={stock} />
                <CardMenuForMouse name={cardTitle} actions={hideActions} />
              </div>
            </div>
          </>
        }
      >
        <StockDetails pageState={pageState} stock={stock} />
      </ExpandableCard>
    </SwipeCard>
  );
});

/** Returns the texts of the arrival time, the return's label and the return time, and the arrival time's CSS class. */
function getTravelTimeTextsAndClass({ country }: PricedStock, flight: LatestFlight | null, now: number): string[] {
  // Four empty texts, not an empty array, so that the age and its class stay in fifth and sixth
  // place after the split.
  if (!flight) return ["", "", "", ""];
  const {
    locationAfterLanding,
    isUserFlying,
    arrivalAt: arrival,
    backHomeAt: back,
  } = getEarliestJourney(country, flight, now);
  // Green means that the user is in this country or about to land in it. Orange means that another
  // place or a flight delays the arrival, and it also brings up the "Why so late?" button. A user
  // who is at home and not flying gets no class, so the time keeps its plain color. The check for
  // "here" must come first, because a user flying to this country would otherwise turn orange.
  const arrivalClass =
    locationAfterLanding === "here"
      ? "k-green"
      : locationAfterLanding === "elsewhere" || isUserFlying
        ? "k-orange"
        : "";
  // Labels the return time "home" if the user is in this country already. The other texts on the card then use
  // "return" for coming back to the country.
  const returnLabel = locationAfterLanding === "here" ? "home" : "back";
  // "here" also covers a user who is still flying to this country. They see the clock time of the
  // landing, and "LANDED" replaces it only once the flight is over.
  return [
    locationAfterLanding === "here" && !isUserFlying ? "LANDED" : formatClockTime(arrival),
    returnLabel,
    formatClockTime(back),
    arrivalClass,
  ];
}
/**
 * Computes the journey again at the moment of the tap, so the explanation fits the current time
 * rather than that of the last render.
 */
const createTravelExplanationToast = (stock: PricedStock, flight: LatestFlight): ToastRequest => ({
  text: getArrivalTextUnlessAtHome(getEarliestJourney(stock.country, flight, clock.now()), stock, flight.destination),
  seconds: 6,
});

const halfHourMs = 1_800_000;

/** Returns the age of a stock report as text, and its color class: green below half an hour, red from two hours on. */
function getAgeTextAndColorClass(ms: number): [ageText: string, colorClass: string] {
  // Both limits belong to the later color. For example, 45 minutes are 1.5 half hours and give
  // orange, exactly 30 minutes are already orange, and exactly 2 hours are 4 half hours and give
  // red.
  const halfHours = ms / halfHourMs;
  return [formatAgeUnlessUnderMinute(ms), halfHours >= 4 ? "k-red" : halfHours >= 1 ? "k-orange" : "k-green"];
}
/**
 * Data from "cloud" is a cached copy, so its toast warns in orange for five seconds. Other sources
 * get a short blue note with the website's name.
 */
function createDataAgeToast(age: string, source: ForeignStockData["source"]): ToastRequest {
  const ago = appendAgo(age);
  if (source !== "cloud")
    return { text: `${stockWebsiteNames[source]} data recorded ${ago}`, color: toastPalette.blue };
  const text = `Main providers cannot be reached!

This is cached data last updated ${ago}

IMPORTANT: quantity and restock information might have changed since then!`;
  return { text, color: toastPalette.orange, seconds: 5 };
}

interface TravelAgencyButtonProps {
  stock: PricedStock;
  /**
   * Receives true for a normal tap and false for a long press.
   */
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

/** The price of as many items of a stock as the user can carry, compared with their cash. */
interface CapacityCostAndCashData {
  cashOnHand: number;
  totalCost: number;
  /**
   * Zero if the cash suffices, never negative. The code below uses it as the condition for "not
   * enough money".
   */
  missingMoney: number;
  stock: PricedStock;
  /** Amount and name of the items, e.g. "19 Plush Turtle". */
  itemCountAndName: string;
}

/** Compares the user's cash with the price of as many items as they can carry. Returns null if the cash is unknown. */
function getCapacityCostAndCash(
  { userStatus, capacity }: ForeignStockPageState,
  stock: PricedStock,
): CapacityCostAndCashData | null {
  // Treats a missing status and a missing amount alike. Cash of 0 is a known amount and goes on to
  // the comparison, which is why this tests for null and not for a falsy value.
  const cashOnHand = userStatus?.moneyOnhand ?? null;
  if (cashOnHand === null) return null;
  // With a capacity of 19, a price of $1,000 and $15,500 in cash, the total is $19,000 and $3,500
  // are missing. With $20,000 in cash the difference is negative and becomes 0.
  const totalCost = capacity * stock.cost;
  return {
    cashOnHand,
    totalCost,
    missingMoney: Math.max(0, totalCost - cashOnHand),
    stock,
    itemCountAndName: `${formatInteger(capacity)} ${stock.name}`,
  };
}
/**
 * Gives the flag's tap the same verdict as the cash button, but only as a message without an
 * action.
 */
function showCashCheckToast({ totalCost, missingMoney, itemCountAndName }: CapacityCostAndCashData) {
  const neededText = `${formatDollars(totalCost)} necessary to buy ${itemCountAndName}`;
  const text = missingMoney
    ? `You DO NOT HAVE the ${neededText}. Add another ${formatDollars(missingMoney)}`
    : `You HAVE the ${neededText}`;
  showToast({ text, color: missingMoney ? toastPalette.red : toastPalette.green, seconds: 4 });
}

function CashCheckButton({
  pageState,
  capacityCost,
}: {
  pageState: ForeignStockPageState;
  capacityCost: CapacityCostAndCashData;
}) {
  const { cashOnHand, totalCost, missingMoney, stock, itemCountAndName } = capacityCost;
  // Cash that equals the total exactly leaves 0 missing and counts as enough.
  if (!missingMoney) {
    const text = `You have the ${formatDollars(totalCost)} necessary to buy ${itemCountAndName}`;
    const showInfo = () => pageState.showPageToast({ text, color: toastPalette.green, seconds: 4 });
    return <IconButton icon={mdiCashCheck} label={text} className="k-green fs-cash" onTap={showInfo} />;
  }
  const openVaultDialog = async () => {
    // The money is refreshed only if the dialog returns a truthy result. Closing it with a falsy
    // one leaves the page state as it was.
    if (await the("Navigation").openDialog("VaultLinksDialog", { missingMoney, totalCost }))
      pageState.refreshMoneyWhenBrowserCloses();
  };
  const showInfo = () => {
    // Rounds down to whole items: $15,500 at $1,000 each buys 15. This point is reached only if
    // money is missing, so with cash of 0 or more the price can't be 0 and the division stays
    // finite.
    const affordableCount = Math.floor(cashOnHand / stock.cost);
    const affordableText =
      affordableCount === 0 ? "cannot buy a single" : `can only buy ${formatInteger(affordableCount)}`;
    const text = `You ${affordableText} ${stock.name} with the money you have.

You need ${formatDollars(missingMoney)} more (a total of ${formatDollars(totalCost)}) to buy ${formatInteger(pageState.capacity)}.`;
    // The vault dialog opens only from this action in the toast, so a tap on the icon by itself
    // just explains what is missing.
    const openVaultAction = { text: "Open Vault", run: () => unawaited(openVaultDialog, "vault") };
    pageState.showPageToast({
      text,
      color: toastPalette.orange,
      seconds: 6,
      action: openVaultAction,
      subject: "money for a journey",
    });
  };
  const label = `You need ${formatDollars(missingMoney)} more to buy ${itemCountAndName}`;
  return <IconButton icon={mdiCashRemove} label={label} className="k-orange fs-cash" onTap={showInfo} />;
}

/**
 * Writes the sign before the dollar sign, so the formatter gets the absolute value. The pattern is
 * tied to the end of the text: "950.0" would lose its ".0", but "1.0K" would keep it.
 */
const formatSignedDollars = (value: number) =>
  `${value > 0 ? "+" : "-"}$${formatProfit(Math.abs(value)).replace(/\.0$/, "")}`;

/**
 * The price is shown in any case, first per item and then for a full load. The profit appears only
 * if the game's items are loaded and include this one.
 */
function PriceAndProfit({ pageState: { capacity, allGameItemsById }, stock }: StockProps) {
  // The value is shown per item, while the hourly profit is multiplied by the capacity: $2,000 per
  // item and hour with 19 items makes $38,000 per hour.
  const { id, cost, value, profitPerHour } = stock;
  return (
    <>
      <span className="fs-figures">
        <b>{formatDollars(cost)}</b>
        <small className="k-quiet">({formatDollars(cost * capacity)})</small>
      </span>
      {allGameItemsById?.has(String(id)) && (
        <span className={`fs-figures ${value > 0 ? "k-green" : "k-red"}`}>
          <b>{formatSignedDollars(value)}</b>
          <small>({formatSignedDollars(profitPerHour * capacity)}/hour)</small>
        </span>
      )}
    </>
  );
}
