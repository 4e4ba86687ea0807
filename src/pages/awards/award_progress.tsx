import { mdiAlphaOCircleOutline, mdiInfinity, mdiInformationOutline } from "@mdi/js";
import type { Award } from "../../models/awards/award.ts";
import { dayOf } from "../../utils/days.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { grouped } from "../../utils/numbers.ts";
import { showToast } from "../../utils/toasts.ts";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";

export const tell = (text: string) => showToast({ text, seconds: 6 });

/** Whose figures these are: what the player does here they do there. */
export const OvikMark = () => (
  <IconButton
    path={mdiAlphaOCircleOutline}
    label="About Ovik"
    word="About"
    onTap={() =>
      tell(
        "This section is part of Ovik's mobile interface, all details information and actions are directly linked to your Ovik account.",
      )
    }
  />
);

function Deadline({ award: { daysLeft, awardedTime } }: { award: Award }) {
  if (daysLeft === null) return null;
  if (daysLeft === Number.POSITIVE_INFINITY) return <Icon path={mdiInfinity} label="No time limit" />;
  if (daysLeft > 0) return `${grouped(Math.round(daysLeft))} days`;
  return awardedTime > 0 ? <i>{dayOf(awardedTime * 1000)}</i> : null;
}

/** How far the player is, and until when it can be had. */
export function AwardProgress({ award }: { award: Award }) {
  const { achieve, current, goal, comment, name } = award;
  const said = HtmlParser.fix(comment.replaceAll("<br>", "\n").replaceAll("  ", "")).trim();
  // 0.29 * 100 is a hair below 29.
  const percent = Math.trunc(achieve * 100 + 1e-12);
  return (
    <div className="aw-progress">
      <FillBar part={achieve} color={achieve >= 1 ? "#4caf50" : "#90caf9"} label={`Progress of ${name}`}>
        {percent}% - {grouped(Math.ceil(current))}/{grouped(Math.ceil(goal))}
      </FillBar>
      <span className="aw-until">
        <Deadline award={award} />
        {said && <IconButton small path={mdiInformationOutline} label={`Note on ${name}`} onTap={() => tell(said)} />}
      </span>
    </div>
  );
}
