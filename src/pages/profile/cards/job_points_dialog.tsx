import { mdiBriefcase } from "@mdi/js";
import Button from "@mui/material/Button";
import type { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import type { Jobpoints } from "../../../models/profile/own_profile_misc.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { grouped } from "../../../utils/numbers.ts";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { Figure, Figures } from "./facts.tsx";

export type Job = NonNullable<OwnProfileExtended["job"]>;

const starterJobs = ["army", "casino", "education", "grocer", "law", "medical"] as const;

export const isUnemployed = ({ companyId, job }: Job): boolean => !companyId && job?.toLowerCase() === "none";

/** The points that the player has in their present job. */
export function pointsIn({ companyId, companyType, job }: Job, points: Jobpoints): number {
  if (companyId) return points.companies?.find(({ company }) => company.id === companyType)?.points ?? 0;
  const starter = starterJobs.find((name) => name === job?.toLowerCase());
  return (starter && points.jobs?.[starter]) ?? 0;
}

/** Where the player works: a company, or a starter job. */
export const employerOf = ({ companyName, job }: Job): string =>
  companyName === null || companyName === "None" ? (job ?? "") : HtmlParser.fix(companyName);

interface Props {
  job: Job;
  jobpoints: Jobpoints;
  onClose(): void;
}

export function JobPointsDialog({ job, jobpoints, onClose }: Props) {
  const { jobs, companies } = jobpoints;
  return (
    <KuvoDialog
      onClose={onClose}
      badge={{ path: mdiBriefcase, color: "var(--brown)" }}
      title="JOB POINTS"
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <p style={{ textAlign: "center", overflowWrap: "anywhere" }}>
        {isUnemployed(job) ? (
          <b>You are unemployed!</b>
        ) : (
          <>
            <b>{employerOf(job)}</b>
            <br />
            {grouped(pointsIn(job, jobpoints))} points
          </>
        )}
      </p>
      <Figures title="Starter jobs">
        {jobs
          ? starterJobs.map((name) => (
              <Figure key={name} label={name[0]!.toUpperCase() + name.slice(1)}>
                {grouped(jobs[name] ?? 0)}
              </Figure>
            ))
          : "No starter-job points found!"}
      </Figures>
      {companies && companies.length > 0 && (
        <Figures title="Companies">
          {companies.map(({ company, points }) => (
            <Figure key={company.id} label={HtmlParser.fix(company.name)}>
              {grouped(points)}
            </Figure>
          ))}
        </Figures>
      )}
    </KuvoDialog>
  );
}
