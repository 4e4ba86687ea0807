import { BattleStat, type BattleStats } from "../../../models/profile/battle_stats.ts";
import { grouped } from "../../../utils/numbers.ts";

const names = ["strength", "defense", "speed", "dexterity"] as const;

/** A stat's share of all four: " (25%)". */
function formatStatsPercent(value: number | null, total: number | null): string {
  return total === null || total <= 0 || value === null ? " (error)" : ` (${grouped((value * 100) / total)}%)`;
}

const signed = (percent: number) => `${percent > 0 ? "+" : ""}${grouped(percent)}%`;

/** The four battle stats, each with its share and below it what the player really fights with. */
export function BattleStatsTable({ stats }: { stats: BattleStats }) {
  return (
    <div className="k-stats">
      {names.flatMap((name) => {
        const stat = stats[name];
        const label = name[0]!.toUpperCase() + name.slice(1);
        return [
          <span key={name}>{label}</span>,
          <b key={`${name} value`}>{grouped(stat?.value ?? 0)}</b>,
          <span key={`${name} share`}>{formatStatsPercent(stat?.value ?? 0, stats.total)}</span>,
          <small key={`${name} effective`}>effective</small>,
          <small key={`${name} effective value`}>{grouped(BattleStat.effectiveValue(stat))}</small>,
          <small key={`${name} modifier`}>{signed(BattleStat.totalModifierPercent(stat))}</small>,
        ];
      })}
      <span>Total</span>
      <b>{grouped(stats.total ?? 0)}</b>
      <span />
      <small>effective</small>
      <small>{grouped(stats.effectiveTotal)}</small>
      <span />
    </div>
  );
}
