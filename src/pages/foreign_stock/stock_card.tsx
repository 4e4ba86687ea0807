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
import { shortNameOf } from "../../providers/foreign_stocks/stock_choices.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { clock } from "../../utils/clock.ts";
import { dollars, grouped } from "../../utils/numbers.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { OpeningCard } from "../../widgets/common/opening_card.tsx";
import { CardMenu, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { useLongPress } from "../../widgets/common/use_long_press.ts";
import { useOnClock } from "../../widgets/common/use_now.ts";
import { itemIcon } from "../../widgets/items/item_icon.ts";
import { Flag } from "../../widgets/travel/flag.tsx";
import type { ForeignStockPageState } from "./foreign_stock_page_state.ts";
import { explain, journeyTo } from "./journey.ts";
import { isWatched, StockDetails } from "./stock_details.tsx";
import { ageText, hourText } from "./time_texts.ts";

export interface StockProps {
  state: ForeignStockPageState;
  stock: PricedStock;
}
interface Props extends StockProps {
  /** The player wants to fly there. */
  onFlag(shortTap: boolean): void;
}

export const StockCard = observer(({ state, stock, onFlag }: Props) => {
  const choices = the("ForeignStockChoices");
  const { key, name, countryFullName } = stock;
  const title = `${name}, ${countryFullName}`;
  const actions = [
    { path: mdiEyeOff, label: "Hide", color: "#1565C0", run: () => choices.hide(stock) },
    { path: mdiPlaylistRemove, label: "Blacklist", color: "#C62828", run: () => choices.blacklist(stock.id, true) },
  ];
  return (
    <SwipeCard start={actions}>
      <OpeningCard
        name={title}
        isOpen={state.isOpen(key)}
        onToggle={() => state.toggle(key)}
        className={isWatched(stock) ? "fs-card fs-watched" : "fs-card"}
        head={
          <>
            <FlagButton state={state} stock={stock} onFlag={onFlag} />
            <div className="fs-facts">
              <div className="fs-row">
                <Icon path={itemIcon(stock.itemType)} className="k-quiet" />
                <h3 className="k-cut">{name}</h3>
                <b className={`fs-count ${stock.quantity > 0 ? "k-green" : "k-red"}`}>x{grouped(stock.quantity)}</b>
              </div>
              <div className="fs-row">
                <Times state={state} stock={stock} />
                <Age state={state} stock={stock} />
              </div>
              <div className="fs-row fs-money">
                <CashCheck state={state} stock={stock} />
                <Figures state={state} stock={stock} />
                <CardMenu name={title} actions={actions} />
              </div>
            </div>
          </>
        }
      >
        <StockDetails state={state} stock={stock} />
      </OpeningCard>
    </SwipeCard>
  );
});

/** How the player's cash compares with what a full load costs. Null: nobody knows what they have. */
function cashFor({ state, stock }: StockProps) {
  const cash = state.own?.moneyOnhand ?? null;
  if (cash === null) return null;
  const { capacity } = state;
  const total = capacity * stock.cost;
  return { cash, total, missing: Math.max(0, total - cash), load: `${grouped(capacity)} ${stock.name}` };
}

const FlagButton = observer(({ state, stock, onFlag }: Props) => {
  const { country, countryFullName } = stock;
  const leave = (shortTap: boolean) => {
    const cash = cashFor({ state, stock });
    if (cash) {
      const { total, missing, load } = cash;
      const need = `${dollars(total)} necessary to buy ${load}`;
      const text = missing ? `You DO NOT HAVE the ${need}. Add another ${dollars(missing)}` : `You HAVE the ${need}`;
      showToast({ text, color: missing ? toastColors.red : toastColors.green, seconds: 4 });
    }
    onFlag(shortTap);
  };
  const hold = useLongPress(() => leave(false));
  return (
    <button
      type="button"
      className="k-tap fs-flag"
      aria-label={`Travel agency: ${countryFullName}`}
      onClick={() => leave(true)}
      {...hold}
    >
      <Flag country={countryFullName} width={36} />
      <small>{shortNameOf(country)}</small>
    </button>
  );
});

/** When the player can be there, and back. */
const Times = observer(({ state: { flight }, stock }: StockProps) => {
  const { country } = stock;
  const times = useOnClock((now) => {
    if (!flight) return "";
    const { from, isFlying, arrival, back } = journeyTo(country, flight, now);
    const there = from === "here" && !isFlying ? "LANDED" : hourText(arrival);
    const tone = from === "here" ? "k-green" : from === "elsewhere" || isFlying ? "k-orange" : "";
    return [there, hourText(back), tone].join("|");
  });
  if (!flight || times === "" || !the("SettingsProvider").showArrivalTime) return null;
  const [there, back, tone] = times.split("|");
  const tell = () => {
    const now = clock.now();
    showToast({ text: explain(journeyTo(country, flight, now), stock, flight.destination), seconds: 6 });
  };
  return (
    <span className="fs-times">
      there <b className={tone}>{there}</b>
      {tone === "k-orange" && (
        <IconButton
          small
          size="s"
          path={mdiInformationOutline}
          label="Why so late?"
          className="k-orange"
          onTap={tell}
        />
      )}
      <span>
        back <b>{back}</b>
      </span>
    </span>
  );
});

const halfHourMs = 1_800_000;
const short = (age: string) => (age === "" ? "now" : age.replace("minutes", "min").replace("minute", "min"));

/** How long ago somebody saw the stock. */
const Age = observer(({ state: { data }, stock: { lastUpdated } }: StockProps) => {
  const age = useOnClock((now) => ageText(now - lastUpdated * 1000));
  const tone = useOnClock((now) => {
    const halfHours = (now - lastUpdated * 1000) / halfHourMs;
    return data?.source === "cloud" || halfHours >= 4 ? "k-red" : halfHours >= 1 ? "k-orange" : "k-green";
  });
  const ago = age === "" ? "seconds ago" : `${age} ago`;
  const tell = () => {
    if (data?.source === "cloud") {
      const text = `Main providers cannot be reached!

This is cached data last updated ${ago}

IMPORTANT: quantity and restock information might have changed since then!`;
      showToast({ text, color: toastColors.orange, seconds: 5 });
    } else {
      const site = data?.source === "ovik" ? "OVIK" : "Prometheus";
      showToast({ text: `${site} data recorded ${ago}`, color: toastColors.blue });
    }
  };
  return (
    <button type="button" className={`k-tap fs-age ${tone}`} title={`Recorded ${ago}`} onClick={tell}>
      <Icon path={mdiClockOutline} />
      {short(age)}
    </button>
  );
});

const CashCheck = observer((props: StockProps) => {
  const cash = cashFor(props);
  if (!cash) return null;
  const { state, stock } = props;
  const { total, missing, load } = cash;
  if (!missing) {
    const text = `You have the ${dollars(total)} necessary to buy ${load}`;
    const tell = () => showToast({ text, color: toastColors.green, seconds: 4 });
    return <IconButton path={mdiCashCheck} label={text} className="k-green fs-cash" onTap={tell} />;
  }
  const affordable = Math.floor(cash.cash / stock.cost);
  const can = affordable === 0 ? "cannot buy a single" : `can only buy ${grouped(affordable)}`;
  const text = `You ${can} ${stock.name} with the money you have.

You need ${dollars(missing)} more (a total of ${dollars(total)}) to buy ${grouped(state.capacity)}.`;
  const fetchMoney = async () => {
    if (await the("Navigation").ask("TravelMoneyDialog", { missing, total })) state.visitVault();
  };
  const action = { text: "Open Vault", run: () => unawaited(fetchMoney, "vault") };
  return (
    <IconButton
      path={mdiCashRemove}
      label={`You need ${dollars(missing)} more to buy ${load}`}
      className="k-orange fs-cash"
      onTap={() => showToast({ text, color: toastColors.orange, seconds: 6, action, about: "money for a journey" })}
    />
  );
});

const signed = (value: number) => `${value > 0 ? "+" : "-"}$${formatProfit(Math.abs(value)).replace(/\.0$/, "")}`;

const Figures = observer(({ state: { capacity, items }, stock }: StockProps) => {
  const { id, cost, value, profitPerHour } = stock;
  return (
    <>
      <span className="fs-figures">
        <b>{dollars(cost)}</b>
        <small className="k-quiet">({dollars(cost * capacity)})</small>
      </span>
      {items?.has(String(id)) && (
        <span className={`fs-figures ${value > 0 ? "k-green" : "k-red"}`}>
          <b>{signed(value)}</b>
          <small>({signed(profitPerHour * capacity)}/hour)</small>
        </span>
      )}
    </>
  );
});
