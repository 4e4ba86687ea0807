/*
 * Draws the progress of an award, and holds the info toast that the awards pages share. The bar
 * shows percentage and counts; beside it stands the time left or the date of earning, and a button
 * if the award has a note.
 */
import { mdiAlphaOCircleOutline, mdiInfinity, mdiInformationOutline } from "@mdi/js";
import type { Award } from "../../models/awards/award.ts";
import { formatLocalIsoDate } from "../../utils/days.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";

/**
 * Sets one duration of six seconds for all info toasts of the awards.
 */
export const showInfoToast = (text: string) => showToast({ text, seconds: 6 });

/** Info button about Ovik, the site that provides the awards. */
export const AboutOvikButton = () => (
  <IconButton
    icon={mdiAlphaOCircleOutline}
    label="About Ovik"
    captionIfRoom="About"
    onTap={() =>
      showInfoToast(
        "This section is part of Ovik's mobile interface, all details information and actions are directly linked to your Ovik account.",
      )
    }
  />
);

/**
 * The order of the checks matters. Null means that no limit is known and shows nothing; infinity
 * has to be caught before the check for positive numbers, or it would be formatted as a count of
 * days. A value of 12.4 gives "12 days", and zero or less leads to the date.
 */
function DaysLeftOrAchievedDate({ award: { daysLeft, awardedTime } }: { award: Award }) {
  if (daysLeft === null) return null;
  if (daysLeft === Number.POSITIVE_INFINITY) return <Icon path={mdiInfinity} accessibleName="No time limit" />;
  if (daysLeft > 0) return `${formatInteger(Math.round(daysLeft))} days`;
  // The stored time is in seconds, while the date function gets milliseconds. A time of 0 shows no
  // date.
  return awardedTime > 0 ? <i>{formatLocalIsoDate(awardedTime * 1000)}</i> : null;
}

/** Progress bar of an award, with the days left or the date on which the user earned it. */
export function AwardProgressAndDate({ award }: { award: Award }) {
  const { achieve, current, goal, comment, name } = award;
  // Each pair of spaces is removed, so three spaces leave one. A note that is blank after trimming
  // gets no button.
  const noteText = HtmlParser.fix(comment.replaceAll("<br>", "\n").replaceAll("  ", "")).trim();
  // Corrects rounding errors: 0.29 * 100 is slightly below 29.
  const percent = Math.trunc(achieve * 100 + 1e-12);
  return (
    <div className="aw-progress">
      <FillBar fraction={achieve} color={achieve >= 1 ? "#4caf50" : "#90caf9"} accessibleName={`Progress of ${name}`}>
        {percent}% - {formatInteger(Math.ceil(current))}/{formatInteger(Math.ceil(goal))}
      </FillBar>
      <span className="aw-until">
        <DaysLeftOrAchievedDate award={award} />
        {noteText && (
          <IconButton
            isSmall
            icon={mdiInformationOutline}
            label={`Note on ${name}`}
            onTap={() => showInfoToast(noteText)}
          />
        )}
      </span>
    </div>
  );
}
