import { observer } from "mobx-react-lite";
import { dollars } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { Figure, Figures } from "./facts.tsx";
import { textTone } from "./timeline.tsx";

/** Names that the game writes as one word. */
const names: Record<string, string> = {
  auctionhouse: "Auction house",
  cayman: "Cayman bank",
  displaycase: "Display case",
  enlistedcars: "Enlisted cars",
  itemmarket: "Item market",
  piggybank: "Piggy bank",
  stockmarket: "Stock market",
  unpaidfees: "Unpaid fees",
};

const nameOf = (entry: string) => names[entry] ?? (entry[0] ?? "").toUpperCase() + entry.slice(1).replaceAll("_", " ");
/** How long the game took to add it all up. */
const noMoney = "parsetime";

/** What the player owns and owes, the largest first. */
export const NetworthCard = observer(({ page }: { page: ProfilePageState }) => {
  const { networthOpen } = page;
  const networth = page.profile?.networth;
  if (!networth) return null;
  const total = networth.get("total") ?? 0;
  const entries = [...networth]
    .filter(([name, value]) => name !== "total" && name !== noMoney && value !== 0)
    .sort(([, a], [, b]) => b - a);
  return (
    <Card title="Networth" open={networthOpen} onToggle={() => page.toggle("networthOpen")}>
      <Figure label="Total" tone={textTone(total < 0 ? "red" : "green")}>
        <b>{dollars(total)}</b>
      </Figure>
      {networthOpen && (
        <Figures>
          {entries.map(([name, value]) => (
            <Figure key={name} label={nameOf(name)} tone={value < 0 ? textTone("red") : undefined}>
              {dollars(value)}
            </Figure>
          ))}
        </Figures>
      )}
    </Card>
  );
});
