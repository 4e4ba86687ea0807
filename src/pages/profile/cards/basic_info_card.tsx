import { mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { counted, grouped } from "../../../utils/numbers.ts";
import { Card } from "../../../widgets/common/card.tsx";
import { IconButton } from "../../../widgets/common/icon_button.tsx";
import type { ProfilePageState } from "../profile_page_state.ts";
import { BattleStatsTable } from "./battle_stats.tsx";
import { Fact, Figures } from "./facts.tsx";
import { employerOf, isUnemployed, JobPointsDialog, pointsIn } from "./job_points_dialog.tsx";
import { MiscPending } from "./misc_age.tsx";

/** What else is known, in brackets; the game leaves some of it out. */
const Details = ({ of }: { of: (string | null)[] }) => {
  const known = of.filter(Boolean);
  return known.length > 0 && <span className="k-quiet">({HtmlParser.fix(known.join(", "))})</span>;
};

const named = (name: string | null, id: number) => (name ? HtmlParser.fix(name) : `[${id}]`);
const days = (count: number | null) => counted(count ?? 0, "day");

/** Who the player is, and how strong. */
export const BasicInfoCard = observer(({ page }: { page: ProfilePageState }) => {
  const { profile, misc, basicInfoOpen } = page;
  if (!profile) return null;
  const { name, playerId, level, rank, age, faction, married } = profile;
  return (
    <Card title="Basic info" open={basicInfoOpen} onToggle={() => page.toggle("basicInfoOpen")}>
      <Fact label="Name:">
        <b>{name}</b> [{playerId}]
      </Fact>
      <Fact label="Level:">
        {level}
        {!basicInfoOpen && misc?.battlestats && (
          <span className="k-quiet">, {grouped(misc.battlestats.total ?? 0)} battle stats</span>
        )}
      </Fact>
      {basicInfoOpen && (
        <>
          <Fact label="Rank:">{rank}</Fact>
          <Fact label="Age:">{days(age)}</Fact>
          <Fact label="Faction:">
            {faction?.factionId ? (
              <>
                {named(faction.factionName, faction.factionId)}{" "}
                <Details of={[faction.position, days(faction.daysInFaction)]} />
              </>
            ) : (
              "None"
            )}
          </Fact>
          <JobFacts page={page} />
          <Fact label="Spouse:">
            {married?.spouseId ? (
              <>
                {named(married.spouseName, married.spouseId)} <Details of={[days(married.duration)]} />
              </>
            ) : (
              "None"
            )}
          </Fact>
          <Figures title="Battle stats">
            {misc ? <BattleStatsTable stats={misc.battlestats} /> : <MiscPending page={page} />}
          </Figures>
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
  const unemployed = isUnemployed(job);
  return (
    <>
      <Fact label="Job:">
        {unemployed ? (
          "Unemployed"
        ) : (
          <>
            {employerOf(job)} <Details of={[job.position]} />
          </>
        )}
      </Fact>
      {jobpoints && (
        <Fact label="Job points:">
          <span className="k-line">
            {unemployed ? "0" : grouped(pointsIn(job, jobpoints))}
            <IconButton
              small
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
