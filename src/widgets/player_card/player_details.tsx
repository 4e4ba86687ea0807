import "./player_card.css";
import { mdiContentCopy, mdiHospital } from "@mdi/js";
import type { ReactNode } from "react";
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { copyText } from "../../services/copy_text.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { LifeBar } from "./life_bar.tsx";
import { PresenceMark, StateMark } from "./marks.tsx";

function copy(text: string, what: string) {
  const said = { text: `${what} has been copied to the clipboard!`, color: toastColors.green, seconds: 5 };
  unawaited(copyText(text, said), "copy");
}

type Line = readonly [label: string, value: ReactNode];

/** Without any value there is no such part. */
function Lines({ title, lines }: { title?: string; lines: readonly Line[] }) {
  const known = lines.filter(([, value]) => value === 0 || value);
  if (known.length === 0) return null;
  return (
    <section>
      {title && <b>{title}</b>}
      <dl>
        {known.map(([label, value]) => (
          <div key={label} style={{ display: "contents" }}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

const plain = (html: string | null | undefined) => HtmlParser.fix(html ?? "");

interface Props {
  player: FriendModel;
  /** What they are to the player. */
  who?: "target" | "friend";
}

/** All that the game tells of another player. */
export function PlayerDetails({ player, who = "target" }: Props) {
  const { playerId, life, status, lastAction, faction, job, discord, competition } = player;
  const discordId = discord?.discordID;
  return (
    <div className="pc-details">
      <h2 className="k-line">
        <span className="k-grow" style={{ overflowWrap: "anywhere" }}>
          {player.name} [{playerId}]
        </span>
        <IconButton
          path={mdiContentCopy}
          label="Copy the ID"
          onTap={() => copy(String(playerId), `Your ${who}'s ID [${playerId}]`)}
        />
      </h2>
      <p className="k-quiet">{player.rank}</p>
      <div className="k-line" style={{ padding: "8px 0" }}>
        <LifeBar current={life?.current} maximum={life?.maximum} release={0} />
        {status?.state === "Hospital" && <Icon path={mdiHospital} className="k-red" label="In hospital" />}
      </div>
      <Lines
        lines={[
          ["Status:", status?.state && <StateMark status={status} />],
          [
            "Last action:",
            lastAction && (
              <PresenceMark status={lastAction.status ?? ""}>
                {lastAction.relative === "0 minutes ago" ? "now" : lastAction.relative}
              </PresenceMark>
            ),
          ],
        ]}
      />
      <Lines
        lines={[
          ["Level:", player.level],
          ["Gender:", player.gender],
          ["Age:", player.age !== null && `${player.age} days`],
          ["Awards:", player.awards !== null && `${player.awards} (you have ${UserHelper.awards})`],
          ["Donator:", player.donator === null ? null : player.donator ? "YES" : "NO"],
          ["Friends/Enemies:", player.friends !== null && `${player.friends}/${player.enemies}`],
        ]}
      />
      {faction !== null && faction.factionId !== 0 && (
        <Lines
          lines={[
            ["Faction:", plain(faction.factionName)],
            ["Position:", plain(faction.position)],
            ["Joined:", faction.daysInFaction !== null && `${faction.daysInFaction} days ago`],
          ]}
        />
      )}
      {job !== null && job.companyId !== 0 && (
        <Lines
          lines={[
            ["Company:", plain(job.companyName)],
            ["Position:", plain(job.job)],
          ]}
        />
      )}
      {discordId && (
        <section className="k-line">
          Discord ID
          <IconButton
            path={mdiContentCopy}
            label="Copy the Discord ID"
            onTap={() => copy(discordId, `Your ${who}'s Discord ID (${discordId})`)}
          />
        </section>
      )}
      {competition && (
        <Lines
          title="COMPETITION"
          lines={[
            ["Name:", competition.name && `"${competition.name}"`],
            ["Attacks:", competition.attacks],
            ["Image:", competition.image],
            ["Score:", competition.score !== null && Math.ceil(competition.score)],
            ["Team:", competition.team === null ? null : String(competition.team)],
            ["Text:", competition.text],
            ["Total (accumulated):", competition.total],
            ["Treats collected:", competition.treatsCollectedTotal],
            ["Votes:", competition.votes],
            ["Position:", competition.position],
          ]}
        />
      )}
    </div>
  );
}
