/*
 * Renders the card with the player's total networth and, when it is open, the entries that make it
 * up. The entries come from the profile's name-to-amount map, from which the total, the
 * calculation time and zero amounts are taken out before sorting. Whether the card is open is kept
 * in the page state, not in the component, so the page's toggle method has to change it.
 */
import { observer } from "mobx-react-lite";
import { formatDollars } from "../../../utils/numbers.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { LabeledNumber, LabeledNumberGroup } from "./labeled_rows.tsx";
import { getTextColorClassIfEnabled } from "./timeline.tsx";

/** Labels for entries that the game's API writes as one word. */
const networthEntryLabels: Record<string, string> = {
  auctionhouse: "Auction house",
  cayman: "Cayman bank",
  displaycase: "Display case",
  enlistedcars: "Enlisted cars",
  itemmarket: "Item market",
  piggybank: "Piggy bank",
  stockmarket: "Stock market",
  unpaidfees: "Unpaid fees",
};

/**
 * Names not in the table get a capital first letter and spaces for underscores, so "some_entry"
 * becomes "Some entry". An empty name gives an empty label.
 */
const getNetworthEntryLabel = (entry: string) =>
  networthEntryLabels[entry] ?? (entry[0] ?? "").toUpperCase() + entry.slice(1).replaceAll("_", " ");
/** API field with the time that the calculation took. Not an amount of money. */
const calculationDurationField = "parsetime";

/** Lists the user's assets and debts, the largest first. */
export const NetworthCard = observer(({ page }: { page: ProfilePageState }) => {
  const { isNetworthCardOpen } = page;
  const networth = page.profile?.networth;
  if (!networth) return null;
  const total = networth.get("total") ?? 0;
  // Sorting by b - a puts negative amounts last: 500, -200 and 900 become 900, 500, -200.
  // Spreading the map makes a new array, so the profile's own order is untouched.
  const networthEntries = [...networth]
    .filter(([name, value]) => name !== "total" && name !== calculationDurationField && value !== 0)
    .sort(([, a], [, b]) => b - a);
  return (
    <TitledCard
      title="Networth"
      isOpen={isNetworthCardOpen}
      onToggle={() => page.toggleCardWithoutSaving("isNetworthCardOpen")}
    >
      <LabeledNumber label="Total" tone={getTextColorClassIfEnabled(total < 0 ? "red" : "green")}>
        <b>{formatDollars(total)}</b>
      </LabeledNumber>
      {isNetworthCardOpen && (
        <LabeledNumberGroup>
          {networthEntries.map(([name, value]) => (
            <LabeledNumber
              key={name}
              label={getNetworthEntryLabel(name)}
              tone={value < 0 ? getTextColorClassIfEnabled("red") : undefined}
            >
              {formatDollars(value)}
            </LabeledNumber>
          ))}
        </LabeledNumberGroup>
      )}
    </TitledCard>
  );
});
