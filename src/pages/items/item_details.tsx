import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import type { Coverage, Item } from "../../models/items/items_model.ts";
import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatDollars, formatInteger } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardErrorMessage, Skeleton } from "../../widgets/common/states.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import type { ItemOffers } from "./item_offers.ts";
import type { Entry, ItemsState } from "./items_state.ts";

/** A quote and a dash that some texts of the game hold as if each of their bytes were a letter. */
const garbled = /\u00e2\u0080[\u0099\u0094]/g;
const bodyParts = ["Head", "Throat", "Foot", "Leg", "Hand", "Arm", "Heart", "Stomach", "Chest", "Groin"] as const;
const mostOffers = 3;

/** What an open card tells. */
export const ItemDetails = observer(({ state, entry: { id, item } }: { state: ItemsState; entry: Entry }) => {
  const offers = item.tradeable ? state.offersOf(id) : null;
  const isSeen = useIsPageVisible("items");
  useEffect(() => {
    if (isSeen && offers) unawaited(offers.follow(), "offers");
  }, [isSeen, offers]);
  const description = <p className="it-quiet">{HtmlParser.fix((item.description ?? "").replace(garbled, "'"))}</p>;
  if (offers && !offers.offers) {
    if (!offers.fault) return <Skeleton />;
    return (
      <>
        <CardErrorMessage text="ERROR: could not contact API to retrieve details!" />
        <p className="it-quiet">{offers.fault.zendraErrorDetails}</p>
        {description}
      </>
    );
  }
  return (
    <>
      {offers ? <Offers offers={offers} /> : <p className="it-quiet">non-tradeable</p>}
      {description}
      <Kind item={item} />
      {item.requirement && <p>Requirement: {HtmlParser.fix(item.requirement)}</p>}
    </>
  );
});

const Offers = observer(({ offers: { offers, readAt, fault } }: { offers: ItemOffers }) => {
  const { formatHour } = createTimeFormatter(readAt);
  const hasSome = offers !== null && offers.length > 0;
  return (
    <>
      {hasSome && <b>Market</b>}
      {fault && (
        <CardErrorMessage text={`${hasSome ? "As" : "No offers as"} of ${formatHour}: ${fault.zendraErrorDetails}`} />
      )}
      {hasSome && (
        <ul className="it-offers">
          {offers.slice(0, mostOffers).map(({ amount, price }, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: several may be alike
            <li key={place}>
              {formatInteger(amount)}x @ <b>{formatDollars(price)}</b>
            </li>
          ))}
        </ul>
      )}
    </>
  );
});

/** Always with a digit after the point. */
const decimal = (value: number) => (Number.isInteger(value) ? value.toFixed(1) : String(value));

function Kind({ item: { coverage, weaponType, effect } }: { item: Item }) {
  if (coverage) return <Covered coverage={coverage} />;
  if (weaponType) return <p>Weapon type: {HtmlParser.fix(weaponType)}</p>;
  return effect && <p>Effect: {HtmlParser.fix(effect)}</p>;
}

const Covered = ({ coverage }: { coverage: Coverage }) => (
  <>
    <p className="it-quiet">Full body coverage: {decimal(coverage["Full Body Coverage"])}</p>
    <ul className="it-coverage">
      {bodyParts.map((part) => (
        <li key={part}>
          {part} coverage: {decimal(coverage[`${part} Coverage`])}
        </li>
      ))}
    </ul>
  </>
);
