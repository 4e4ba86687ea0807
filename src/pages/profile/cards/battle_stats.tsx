import { BattleStat, type BattleStats } from "../../../models/profile/battle_stats.ts";
import { formatInteger } from "../../../utils/numbers.ts";

const statNames = ["strength", "defense", "speed", "dexterity"] as const;

/** Formats a stat's share of the total: " (25%)". */
function formatStatsPercent(value: number | null, total: number | null): string {
  return total === null || total <= 0 || value === null ? " (error)" : ` (${formatInteger((value * 100) / total)}%)`;
}

const formatSignedPercent = (percent: number) => `${percent > 0 ? "+" : ""}${formatInteger(percent)}%`;

/** Shows each battle stat with its share of the total, and below it the effective value after modifiers. */
export function BattleStatsTable({ stats }: { stats: BattleStats }) {
  return (
    <div className="k-stats">
      {statNames.flatMap((name) => {
        const battleStat = stats[name];
        const label = name[0]!.toUpperCase() + name.slice(1);
        return [
          <span key={name}>{label}</span>,
          <b key={`${name} value`}>{formatInteger(battleStat?.value ?? 0)}</b>,
          <span key={`${name} share`}>{formatStatsPercent(battleStat?.value ?? 0, stats.total)}</span>,
          <small key={`${name} effective`}>effective</small>,
          <small key={`${name} effective value`}>{formatInteger(BattleStat.effectiveValue(battleStat))}</small>,
          <small key={`${name} modifier`}>{formatSignedPercent(BattleStat.totalModifierPercent(battleStat))}</small>,
        ];
      })}
      <span>Total</span>
      <b>{formatInteger(stats.total ?? 0)}</b>
      <span />
      <small>effective</small>
      <small>{formatInteger(stats.effectiveTotal)}</small>
      <span />
    </div>
  );
}
