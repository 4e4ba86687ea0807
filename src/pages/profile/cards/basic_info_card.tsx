import { mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { formatCountWithUnit, formatInteger } from "../../../utils/numbers.ts";
import { TitledCard } from "../../../widgets/common/card.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { BattleStatsTable } from "./battle_stats.tsx";
import { getCurrentJobPoints, getEmployerName, isUnemployed, JobPointsDialog } from "./job_points_dialog.tsx";
import { LabeledNumberGroup, LabeledRow } from "./labeled_rows.tsx";
import { MiscLoadingOrError } from "./missing_or_stale_data.tsx";

/** Lists the known details in brackets. The game leaves some of them out. */
const BracketedDetails = ({ details }: { details: (string | null)[] }) => {
  const knownValues = details.filter(Boolean);
  return knownValues.length > 0 && <span className="k-quiet">({HtmlParser.fix(knownValues.join(", "))})</span>;
};

const formatNameOrId = (name: string | null, id: number) => (name ? HtmlParser.fix(name) : `[${id}]`);
const formatDayCount = (count: number | null) => formatCountWithUnit(count ?? 0, "day");

/** Shows the user's name, level, faction, job, spouse and battle stats. */
export const BasicInfoCard = observer(({ page }: { page: ProfilePageState }) => {
  const { profile, isBasicInfoCardOpen } = page;
  const miscProfile = page.miscProfile.value;
  if (!profile) return null;
  const { name, playerId, level, rank, age, faction, married } = profile;
  return (
    <TitledCard
      title="Basic info"
      isOpen={isBasicInfoCardOpen}
      onToggle={() => page.toggleCardWithoutSaving("isBasicInfoCardOpen")}
    >
      <LabeledRow label="Name:">
        <b>{name}</b> [{playerId}]
      </LabeledRow>
      <LabeledRow label="Level:">
        {level}
        {!isBasicInfoCardOpen && miscProfile?.battlestats && (
          <span className="k-quiet">, {formatInteger(miscProfile.battlestats.total ?? 0)} battle stats</span>
        )}
      </LabeledRow>
      {isBasicInfoCardOpen && (
        <>
          <LabeledRow label="Rank:">{rank}</LabeledRow>
          <LabeledRow label="Age:">{formatDayCount(age)}</LabeledRow>
          <LabeledRow label="Faction:">
            {faction?.factionId ? (
              <>
                {formatNameOrId(faction.factionName, faction.factionId)}{" "}
                <BracketedDetails details={[faction.position, formatDayCount(faction.daysInFaction)]} />
              </>
            ) : (
              "None"
            )}
          </LabeledRow>
          <JobRows page={page} />
          <LabeledRow label="Spouse:">
            {married?.spouseId ? (
              <>
                {formatNameOrId(married.spouseName, married.spouseId)}{" "}
                <BracketedDetails details={[formatDayCount(married.duration)]} />
              </>
            ) : (
              "None"
            )}
          </LabeledRow>
          <LabeledNumberGroup title="Battle stats">
            {miscProfile ? <BattleStatsTable stats={miscProfile.battlestats} /> : <MiscLoadingOrError page={page} />}
          </LabeledNumberGroup>
        </>
      )}
    </TitledCard>
  );
});

const JobRows = observer(({ page }: { page: ProfilePageState }) => {
  const [isJobPointsDialogOpen, setIsJobPointsDialogOpen] = useState(false);
  const job = page.profile?.job;
  const jobpoints = page.miscProfile.value?.jobpoints;
  if (!job) return null;
  const isJobless = isUnemployed(job);
  return (
    <>
      <LabeledRow label="Job:">
        {isJobless ? (
          "Unemployed"
        ) : (
          <>
            {getEmployerName(job)} <BracketedDetails details={[job.position]} />
          </>
        )}
      </LabeledRow>
      {jobpoints && (
        <LabeledRow label="Job points:">
          <span className="k-line">
            {isJobless ? "0" : formatInteger(getCurrentJobPoints(job, jobpoints))}
            <IconButton
              isSmall
              iconSize="s"
              icon={mdiInformationOutline}
              label="All job points"
              onTap={() => setIsJobPointsDialogOpen(true)}
            />
          </span>
        </LabeledRow>
      )}
      {isJobPointsDialogOpen && jobpoints && (
        <JobPointsDialog currentJob={job} jobpoints={jobpoints} onClose={() => setIsJobPointsDialogOpen(false)} />
      )}
    </>
  );
});
