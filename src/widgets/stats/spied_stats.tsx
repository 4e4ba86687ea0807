/*
 * Turns one spy report into a section with the faction, the report's age, a row for each stat and
 * the report's source. Each row gets a spied value and the user's own value, and passes their
 * difference on to be worded and coloured. The report as a whole has one age, and each value can
 * have another one of its own.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { isOlderThanMonth, statsOld } from "../../providers/spies/spies_controller.ts";
import type { SpiedValue, Spy } from "../../providers/spies/spy.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { SpiesSourceIcon, spiesSourceNames } from "../spies/spies_source.tsx";

/** Values that spy websites send for players without a faction. */
const valuesMeaningNoFaction = ["", "0", "None"];

/** Shows the battle stats from a spy report, each compared with the user's own. */
export const SpiedStats = observer(({ spy }: { spy: Spy }) => {
  const isFromOtherSource = spy.source !== the("SettingsProvider").spiesSource;
  // Decoded before the comparison with `valuesMeaningNoFaction`, which is exact: "Fox &amp;
  // Thistle" is shown as "Fox & Thistle", while "0" hides the line.
  const faction = HtmlParser.fix(spy.factionName);
  return (
    <section>
      <h2>SPIED STATS</h2>
      {!valuesMeaningNoFaction.includes(faction) && <p className="k-t12 k-quiet">Faction: {faction}</p>}
      <p className={`k-t12 ${isOlderThanMonth(spy.updatedAt) ? "k-red" : "k-quiet"}`}>
        Last spy: {statsOld(spy.updatedAt)}
      </p>
      <StatRow label="Strength" spied={spy.strength} userValue={UserHelper.strength} />
      <StatRow label="Speed" spied={spy.speed} userValue={UserHelper.speed} />
      <StatRow label="Defense" spied={spy.defense} userValue={UserHelper.defense} />
      <StatRow label="Dexterity" spied={spy.dexterity} userValue={UserHelper.dexterity} />
      <StatRow label="TOTAL" spied={spy.total} userValue={UserHelper.totalStats} />
      <p className="st-row k-t12">
        <span className="k-line">
          Source: <SpiesSourceIcon source={spy.source} /> {spiesSourceNames[spy.source]}{" "}
          {isFromOtherSource && "(mixed source)"}
        </span>
      </p>
    </section>
  );
});

function StatRow({
  label,
  spied: { value, seenAt },
  userValue,
}: {
  label: string;
  spied: SpiedValue;
  userValue: number;
}) {
  // -1 marks an unknown value. It has to be caught before the subtraction below, where -1 against
  // a user value of 1000 would count as 1001 lower.
  if (value === -1) return <p className="st-row">{label}: unknown</p>;
  // The comparison is left out unless `userValue` is above 0, as the difference would otherwise be
  // the whole spied value. A `seenAt` of null leaves out the age.
  return (
    <div className="st-row">
      <span>{label}:</span>
      <b>{formatBigNumbers(value)}</b>
      {userValue > 0 && <StatComparison difference={value - userValue} />}
      {seenAt !== null && (
        <span className={`k-t11 st-age ${isOlderThanMonth(seenAt) ? "k-red" : "k-quiet"}`}>{statsOld(seenAt)}</span>
      )}
    </div>
  );
}

/**
 * `difference` is the spied value minus the user's, so a stronger opponent is red: 5,000,000
 * against 3,000,000 gives 2,000,000 "higher". The word carries the sign, which is why the number
 * is shown without it.
 */
function StatComparison({ difference }: { difference: number }) {
  if (difference === 0) return <span className="k-t12 k-orange">Same as you</span>;
  return (
    <span className={`k-t12 ${difference > 0 ? "k-red" : "k-green"}`}>
      {formatBigNumbers(Math.abs(difference))} {difference > 0 ? "higher" : "lower"} than you
    </span>
  );
}
