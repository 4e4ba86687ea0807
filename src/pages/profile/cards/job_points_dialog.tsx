/*
 * Shows the job points collected in starter jobs and companies, with those of the current job on
 * top. The helpers tell three cases apart: a company, a starter job and no job. A company id
 * decides first; without one, the job's name does. The dialog keeps no state and renders what its
 * caller passes in.
 */
import { mdiBriefcase } from "@mdi/js";
import Button from "@mui/material/Button";
import type { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import type { Jobpoints } from "../../../models/profile/own_profile_misc.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { formatInteger } from "../../../utils/numbers.ts";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { LabeledNumber, LabeledNumberGroup } from "./labeled_rows.tsx";

/**
 * Excludes null, so a caller has to check that the profile has a job before using these helpers or
 * the dialog.
 */
export type EmployerAndPosition = NonNullable<OwnProfileExtended["job"]>;

/**
 * Serves as the keys into `jobPoints.jobs`, as the names to compare with the user's job, and as
 * the order of rows in the dialog. Entries must be lower case, because the job is lowercased
 * before the comparison and the dialog capitalizes the first letter itself.
 */
const starterJobNames = ["army", "casino", "education", "grocer", "law", "medical"] as const;

/**
 * Both conditions are needed: someone with a company id is employed, whatever the job's name says.
 */
export const isUnemployed = ({ companyId, job }: EmployerAndPosition): boolean =>
  !companyId && job?.toLowerCase() === "none";

/** Returns the user's points in their current job. */
export function getCurrentJobPoints(
  { companyId, companyType, job }: EmployerAndPosition,
  jobPoints: Jobpoints,
): number {
  // Points belong to a type of company, not to a single one, so the lookup uses `companyType`.
  // With type 5 and an entry with `company.id` 5 and 40 points, the result is 40; without such an
  // entry it is 0.
  if (companyId) return jobPoints.companies?.find(({ company }) => company.id === companyType)?.points ?? 0;
  const starterJob = starterJobNames.find((name) => name === job?.toLowerCase());
  // A job outside the list leaves `starterJob` undefined, and the fallback turns that into 0, just
  // like missing points.
  return (starterJob && jobPoints.jobs?.[starterJob]) ?? 0;
}

/** Returns the company's name, or the name of the starter job. */
export const getEmployerName = ({ companyName, job }: EmployerAndPosition): string =>
  companyName === null || companyName === "None" ? (job ?? "") : HtmlParser.fix(companyName);

interface Props {
  currentJob: EmployerAndPosition;
  jobpoints: Jobpoints;
  onClose(): void;
}

export function JobPointsDialog({ currentJob, jobpoints, onClose }: Props) {
  // The two are treated differently when missing: no `jobs` shows a message under the title, while
  // missing or empty `companies` leaves out the whole group.
  const { jobs, companies } = jobpoints;
  return (
    <KuvoDialog
      onClose={onClose}
      badge={{ icon: mdiBriefcase, color: "var(--brown)" }}
      title="JOB POINTS"
      actions={<Button onClick={onClose}>Close</Button>}
    >
      <p style={{ textAlign: "center", overflowWrap: "anywhere" }}>
        {isUnemployed(currentJob) ? (
          <b>You are unemployed!</b>
        ) : (
          <>
            <b>{getEmployerName(currentJob)}</b>
            <br />
            {formatInteger(getCurrentJobPoints(currentJob, jobpoints))} points
          </>
        )}
      </p>
      <LabeledNumberGroup title="Starter jobs">
        {jobs
          ? starterJobNames.map((name) => (
              <LabeledNumber key={name} label={name[0]!.toUpperCase() + name.slice(1)}>
                {formatInteger(jobs[name] ?? 0)}
              </LabeledNumber>
            ))
          : "No starter-job points found!"}
      </LabeledNumberGroup>
      {companies && companies.length > 0 && (
        <LabeledNumberGroup title="Companies">
          {companies.map(({ company, points }) => (
            <LabeledNumber key={company.id} label={HtmlParser.fix(company.name)}>
              {formatInteger(points)}
            </LabeledNumber>
          ))}
        </LabeledNumberGroup>
      )}
    </KuvoDialog>
  );
}
