import { mdiAlert, mdiFilter } from "@mdi/js";
import FormControlLabel from "@mui/material/FormControlLabel";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { memo, type ReactNode, useDeferredValue, useState } from "react";
import { the } from "../../config/registry.ts";
import type { WarSettings } from "../../models/chaining/war_settings.ts";
import { isHospitalSort } from "../../providers/sort_players.ts";
import type { MemberData } from "../../providers/war/member_data.ts";
import {
  type AttributeRanges,
  calculateSmartScore,
  getWeightKey,
  type SmartScore,
  scorePartNames,
} from "../../providers/war/smart_score.ts";
import { passesRangeFilters, removeUnusableStatFilters } from "../../providers/war/war_filters.ts";
import { sortMembers } from "../../providers/war/war_order.ts";
import { clock } from "../../utils/clock.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { getScoreFactors, type ScoreFactor } from "./score_texts.ts";

const maxShownMembers = 20;

/** Shows the members who rank highest with the current smart-score weights. */
export const ScorePreview = observer(() => {
  const { allMemberData, warSettings, currentSort, attributeRanges } = the("WarController");
  const [shouldApplyFilters, setShouldApplyFilters] = useState(false);
  // Defers the ranking, so that the slider of a weight moves smoothly.
  const deferredSettings = useDeferredValue(warSettings);
  if (allMemberData.length === 0) return <p>No members available for preview.</p>;
  const { filtersEnabled, okayTargetsAtTop, secondarySortForOkay } = warSettings;
  return (
    <>
      <p className="k-line">
        <b className="k-grow w-title">Preview (Top {maxShownMembers})</b>
        <FormControlLabel
          sx={{ mr: 0, gap: 1 }}
          labelPlacement="start"
          label={<span className="k-t12">Also apply filters</span>}
          control={<Switch checked={shouldApplyFilters} onChange={(_, on) => setShouldApplyFilters(on)} />}
        />
      </p>
      <p className="k-t12 k-quiet">Values show score contribution from each factor.</p>
      {okayTargetsAtTop && isHospitalSort(currentSort) && secondarySortForOkay === "smartScore" && (
        <PreviewWarning icon={mdiAlert}>
          List might be modified by 'Okay at top' setting (smart score is used as the secondary sort method). Targets in
          hospital will appear at the bottom.
        </PreviewWarning>
      )}
      {shouldApplyFilters && filtersEnabled && (
        <PreviewWarning icon={mdiFilter}>List might be modified by active filters!</PreviewWarning>
      )}
      <ScoreRanking
        members={allMemberData}
        warSettings={deferredSettings}
        attributeRanges={attributeRanges}
        shouldApplyFilters={shouldApplyFilters}
      />
      <p className="k-t11 k-quiet w-note">
        Note: External factors like hidden targets, main page exclusions, or other global settings are not reflected in
        this preview.
      </p>
    </>
  );
});

interface ScoreRankingProps {
  members: readonly MemberData[];
  warSettings: WarSettings;
  attributeRanges: AttributeRanges;
  shouldApplyFilters: boolean;
}

const ScoreRanking = memo(({ members, warSettings, attributeRanges, shouldApplyFilters }: ScoreRankingProps) => {
  const nowSeconds = clock.getEpochSeconds();
  // Ignores the fair-fight filter for members without a known value. Otherwise the preview would be nearly empty.
  const usefulFilters = removeUnusableStatFilters(warSettings, members);
  const filtersWithoutFairFight = { ...usefulFilters, fairFightRange: null };
  const rankedCandidates = shouldApplyFilters
    ? members.filter((memberData) =>
        passesRangeFilters(memberData, memberData.fairFight > 0 ? usefulFilters : filtersWithoutFairFight, nowSeconds),
      )
    : members;
  const scoresByMember = new Map(
    rankedCandidates.map((memberData) => [
      memberData,
      calculateSmartScore(memberData, warSettings, { ranges: attributeRanges, nowSeconds }),
    ]),
  );
  const topMembers = sortMembers(rankedCandidates, "smartScore", warSettings, {
    score: (memberData) => scoresByMember.get(memberData)!.total,
    now: nowSeconds,
  }).slice(0, maxShownMembers);
  const weightedParts = scorePartNames.filter((part) => warSettings[getWeightKey(part)] !== 0);
  return topMembers.map((memberData, index) => (
    <article key={memberData.member.memberId} className="k-card w-scored">
      <p className="k-line">
        <b className="k-grow k-cut">
          #{index + 1} {memberData.member.name ?? "Unknown"}
        </b>
        <span>
          Score: <b className="w-score">{formatScoreAsPoints(scoresByMember.get(memberData)!.total)}</b>
        </span>
      </p>
      <ScoreFactors
        factors={getScoreFactors(memberData, weightedParts, nowSeconds)}
        score={scoresByMember.get(memberData)!}
      />
    </article>
  ));
});

const formatScoreAsPoints = (score: number) => (score * 100).toFixed(0);

function ScoreFactors({ factors, score }: { factors: readonly ScoreFactor[]; score: SmartScore }) {
  if (factors.length === 0) return <p className="k-t12 k-quiet">No smart scores selected (sorted by name)</p>;
  return (
    <>
      <p className="k-t12 k-quiet">{factors.map(({ labelAndValue }) => labelAndValue).join(" | ")}</p>
      <p className="w-parts">
        {factors
          .toSorted((one, other) => scorePartNames.indexOf(one.factorName) - scorePartNames.indexOf(other.factorName))
          .map(({ factorName, isValueKnown }) => (
            <span key={factorName}>
              {factorName}: <b>{isValueKnown ? formatScoreAsPoints(score[factorName]) : "Unk"}</b>
            </span>
          ))}
      </p>
    </>
  );
}

const PreviewWarning = ({ icon, children }: { icon: string; children: ReactNode }) => (
  <p className="k-line k-t12 k-orange w-note">
    <Icon path={icon} size="s" />
    <span>{children}</span>
  </p>
);
