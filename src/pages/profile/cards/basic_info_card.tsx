import { mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { formatCount, formatInteger } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { BattleStatsTable } from "./battle_stats.tsx";
import { Fact, FigureGroup } from "./facts.tsx";
import { getCurrentJobPoints, getEmployerName, isUnemployed, JobPointsDialog } from "./job_points_dialog.tsx";
import { MiscPlaceholder } from "./misc_states.tsx";

/** Lists the known details in brackets. The game leaves some of them out. */
const Details = ({ of }: { of: (string | null)[] }) => {
  const knownValues = of.filter(Boolean);
  return knownValues.length > 0 && <span className="k-quiet">({HtmlParser.fix(knownValues.join(", "))})</span>;
};

const formatName = (name: string | null, id: number) => (name ? HtmlParser.fix(name) : `[${id}]`);
const formatDays = (count: number | null) => formatCount(count ?? 0, "day");

/** Shows the player's name, level, faction, job, spouse and battle stats. */
export const BasicInfoCard = observer(({ page }: { page: ProfilePageState }) => {
  const { profile, misc, basicInfoOpen } = page;
  if (!profile) return null;
  const { name, playerId, level, rank, age, faction, married } = profile;
  return (
    <Card title="Basic info" isOpen={basicInfoOpen} onToggle={() => page.toggleCard("basicInfoOpen")}>
      <Fact label="Name:">
        <b>{name}</b> [{playerId}]
      </Fact>
      <Fact label="Level:">
        {level}
        {!basicInfoOpen && misc?.battlestats && (
          <span className="k-quiet">, {formatInteger(misc.battlestats.total ?? 0)} battle stats</span>
        )}
      </Fact>
      {basicInfoOpen && (
        <>
          <Fact label="Rank:">{rank}</Fact>
          <Fact label="Age:">{formatDays(age)}</Fact>
          <Fact label="Faction:">
            {faction?.factionId ? (
              <>
                {formatName(faction.factionName, faction.factionId)}{" "}
                <Details of={[faction.position, formatDays(faction.daysInFaction)]} />
              </>
            ) : (
              "None"
            )}
          </Fact>
          <JobFacts page={page} />
          <Fact label="Spouse:">
            {married?.spouseId ? (
              <>
                {formatName(married.spouseName, married.spouseId)} <Details of={[formatDays(married.duration)]} />
              </>
            ) : (
              "None"
            )}
          </Fact>
          <FigureGroup title="Battle stats">
            {misc ? <BattleStatsTable stats={misc.battlestats} /> : <MiscPlaceholder page={page} />}
          </FigureGroup>
        </>
      )}
    </Card>
  );
});

const JobFacts = observer(({ page }: { page: ProfilePageState }) => {
  const [open, setOpen] = useState(false);
  const job = page.profile?.job;
  const jobpoints = page.misc?.jobpoints;
  if (!job) return null;
  const isJobless = isUnemployed(job);
  return (
    <>
      <Fact label="Job:">
        {isJobless ? (
          "Unemployed"
        ) : (
          <>
            {getEmployerName(job)} <Details of={[job.position]} />
          </>
        )}
      </Fact>
      {jobpoints && (
        <Fact label="Job points:">
          <span className="k-line">
            {isJobless ? "0" : formatInteger(getCurrentJobPoints(job, jobpoints))}
            <IconButton
              isSmall
              size="s"
              path={mdiInformationOutline}
              label="All job points"
              onTap={() => setOpen(true)}
            />
          </span>
        </Fact>
      )}
      {open && jobpoints && <JobPointsDialog job={job} jobpoints={jobpoints} onClose={() => setOpen(false)} />}
    </>
  );
});
