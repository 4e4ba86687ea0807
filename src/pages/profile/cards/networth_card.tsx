import { observer } from "mobx-react-lite";
import { formatDollars } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { Figure, FigureGroup } from "./facts.tsx";
import { getTextColorClass } from "./timeline.tsx";

/** Labels for entries that the game's API writes as one word. */
const entryLabels: Record<string, string> = {
  auctionhouse: "Auction house",
  cayman: "Cayman bank",
  displaycase: "Display case",
  enlistedcars: "Enlisted cars",
  itemmarket: "Item market",
  piggybank: "Piggy bank",
  stockmarket: "Stock market",
  unpaidfees: "Unpaid fees",
};

const getEntryLabel = (entry: string) =>
  entryLabels[entry] ?? (entry[0] ?? "").toUpperCase() + entry.slice(1).replaceAll("_", " ");
/** API field with the time that the calculation took. Not an amount of money. */
const parseTimeField = "parsetime";

/** Lists the player's assets and debts, the largest first. */
export const NetworthCard = observer(({ page }: { page: ProfilePageState }) => {
  const { networthOpen } = page;
  const networth = page.profile?.networth;
  if (!networth) return null;
  const total = networth.get("total") ?? 0;
  const entries = [...networth]
    .filter(([name, value]) => name !== "total" && name !== parseTimeField && value !== 0)
    .sort(([, a], [, b]) => b - a);
  return (
    <Card title="Networth" isOpen={networthOpen} onToggle={() => page.toggleCard("networthOpen")}>
      <Figure label="Total" tone={getTextColorClass(total < 0 ? "red" : "green")}>
        <b>{formatDollars(total)}</b>
      </Figure>
      {networthOpen && (
        <FigureGroup>
          {entries.map(([name, value]) => (
            <Figure key={name} label={getEntryLabel(name)} tone={value < 0 ? getTextColorClass("red") : undefined}>
              {formatDollars(value)}
            </Figure>
          ))}
        </FigureGroup>
      )}
    </Card>
  );
});
