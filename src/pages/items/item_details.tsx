/*
 * Renders the body of an item card. For a tradeable item it takes an offers state from the page
 * state and asks it to refresh whenever the card appears or the page becomes visible again; the
 * observers then render what arrives. Until the first offers are there, a skeleton or an error
 * takes the place of most details. After that, a failed refresh leaves the old offers in place and
 * adds their age.
 */
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import type { Coverage, Item } from "../../models/items/items_model.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatDollars, formatInteger } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { CardErrorMessage, LoadingSkeleton } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import type { ItemMarketOffersState } from "./item_offers.ts";
import type { GameItemsPageState, SearchableItem } from "./items_state.ts";

/** Matches a quote or dash whose UTF-8 bytes some texts of the game contain as separate characters. */
const garbledQuotePattern = /\u00e2\u0080[\u0099\u0094]/g;
/**
 * Also the beginnings of the keys in `Coverage`: "Head" is looked up as "Head Coverage". `as
 * const` lets the compiler check these keys, and the order is the one shown.
 */
const bodyParts = ["Head", "Throat", "Foot", "Leg", "Hand", "Arm", "Heart", "Stomach", "Chest", "Groin"] as const;
/**
 * The offers are sorted by price, cheapest first, so cutting the list here keeps the best ones.
 */
const maxShownOffers = 3;

/** Details in an open item card: market offers, description, effect and requirements. */
export const ItemDetails = observer(
  ({ pageState, searchableItem: { id, item } }: { pageState: GameItemsPageState; searchableItem: SearchableItem }) => {
    // Null means that the item can't be traded. No offers state is requested then, and so no
    // request is sent.
    const offers = item.tradeable ? pageState.getMarketOffersState(id) : null;
    const isVisible = useIsPageVisible();
    useEffect(() => {
      // Safe to call often: `refreshIfStale` does nothing if the last request was less than a
      // minute ago and didn't fail.
      if (isVisible && offers) unawaited(offers.refreshIfStale(), "offers");
    }, [isVisible, offers]);
    // Created before the early return below because the error view shows it too.
    const description = (
      <p className="it-quiet">{HtmlParser.fix((item.description ?? "").replace(garbledQuotePattern, "'"))}</p>
    );
    // Checks for null, not for an empty list. An item that nobody sells has an empty list and gets
    // the full details.
    if (offers && !offers.offers) {
      // A new request clears the last error when it starts, so a retry switches from the error
      // back to the skeleton.
      if (!offers.lastRequestError) return <LoadingSkeleton />;
      return (
        <>
          <CardErrorMessage text="ERROR: could not contact API to retrieve details!" />
          <p className="it-quiet">{offers.lastRequestError.zendraErrorDetails}</p>
          {description}
        </>
      );
    }
    return (
      <>
        {offers ? <MarketOfferList itemOffers={offers} /> : <p className="it-quiet">non-tradeable</p>}
        {description}
        <CoverageWeaponTypeOrEffect item={item} />
        {item.requirement && <p>Requirement: {HtmlParser.fix(item.requirement)}</p>}
      </>
    );
  },
);

const MarketOfferList = observer(
  ({ itemOffers: { offers, loadedAt, lastRequestError } }: { itemOffers: ItemMarketOffersState }) => {
    // The time of the last successful response, not of the failed refresh. Offers loaded at 14:28
    // keep "As of 14:28" however often later requests fail.
    const { formatHour } = createFormatterForGivenTime(loadedAt);
    // False for an empty list as well, in which case an error reads "No offers as of" instead of
    // "As of".
    const hasOffers = offers !== null && offers.length > 0;
    return (
      <>
        {hasOffers && <b>Market</b>}
        {lastRequestError && (
          <CardErrorMessage
            text={`${hasOffers ? "As" : "No offers as"} of ${formatHour}: ${lastRequestError.zendraErrorDetails}`}
          />
        )}
        {hasOffers && (
          <ul className="it-offers">
            {offers.slice(0, maxShownOffers).map(({ amount, price }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: several may be alike
              <li key={index}>
                {formatInteger(amount)}x @ <b>{formatDollars(price)}</b>
              </li>
            ))}
          </ul>
        )}
      </>
    );
  },
);

/** Formats a number with at least one decimal, e.g. "24.0". */
const formatWithAtLeastOneDecimal = (value: number) => (Number.isInteger(value) ? value.toFixed(1) : String(value));

/** Shows an armour's body coverage, a weapon's type or, for other items, their effect. */
function CoverageWeaponTypeOrEffect({ item: { coverage, weaponType, effect } }: { item: Item }) {
  // The order matters, since only the first match is shown. A weapon of type "Clubbing" with the
  // effect "Slow" shows just its type.
  if (coverage) return <BodyCoverageList coverage={coverage} />;
  if (weaponType) return <p>Weapon type: {HtmlParser.fix(weaponType)}</p>;
  return effect && <p>Effect: {HtmlParser.fix(effect)}</p>;
}

/**
 * Whole numbers get a decimal so that the values look alike: 0 becomes "0.0", while 24.25 stays as
 * it is.
 */
const BodyCoverageList = ({ coverage }: { coverage: Coverage }) => (
  <>
    <p className="it-quiet">Full body coverage: {formatWithAtLeastOneDecimal(coverage["Full Body Coverage"])}</p>
    <ul className="it-coverage">
      {bodyParts.map((part) => (
        <li key={part}>
          {part} coverage: {formatWithAtLeastOneDecimal(coverage[`${part} Coverage`])}
        </li>
      ))}
    </ul>
  </>
);
