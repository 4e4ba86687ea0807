/*
 * Turns one player record into a detail view: a heading with the ID, the life bar, then groups of
 * labelled rows. Callers write each row with its condition inline, so a value may come out as
 * null, false or empty, and the list component filters such rows before drawing. A faction or
 * company id of 0 counts as having none and hides the whole group. The copy buttons share one
 * helper, which builds the toast from the text and a name for what was copied.
 */
import "./player_card.css";
import { mdiContentCopy, mdiHospital } from "@mdi/js";
import type { ReactNode } from "react";
import type { FriendModel } from "../../models/friends/friend_model.ts";
import { copyText } from "../../services/copy_text.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";
import { IconButton } from "../common/icon_button.tsx";
import { LifeOrReleaseTimeBar } from "./life_bar.tsx";
import { OnlineStatusMark, PlayerStatusLabel } from "./player_card_elements.tsx";

/**
 * `copiedName` opens the toast's sentence, so it has to read as a subject: "Your target's ID [7]"
 * gives "Your target's ID [7] has been copied to the clipboard!".
 */
function copyToClipboard(text: string, copiedName: string) {
  const toast = { text: `${copiedName} has been copied to the clipboard!`, color: toastPalette.green, seconds: 5 };
  // The toast is handed over together with the text instead of being shown here, so the tap
  // handler neither waits for the copy nor reports on it itself.
  unawaited(copyText(text, toast), "copy");
}

/**
 * The label is also the React key of its row, so it must be unique within one list. "Position:"
 * can appear for faction, company and competition because each of these is a list of its own.
 */
type LabelValueTuple = readonly [label: string, value: ReactNode];

/** Shows a list of labels and values. Unknown values are left out, and so is a list without any value. */
function DetailList({ title, rows }: { title?: string; rows: readonly LabelValueTuple[] }) {
  // 0 is falsy but a real value, such as 0 attacks, so it is let through explicitly. Null,
  // undefined, false and empty strings are dropped, which is what lets callers write `condition &&
  // text` as a value.
  const knownRows = rows.filter(([, value]) => value === 0 || value);
  // Has to look at the filtered rows, not the given ones; otherwise a title such as "COMPETITION"
  // could stand above an empty list.
  if (knownRows.length === 0) return null;
  // The div around each pair exists to carry the key. With `display: contents` it makes no box of
  // its own, so `dt` and `dd` are laid out as if they were direct children of the `dl`.
  return (
    <section>
      {title && <b>{title}</b>}
      <dl>
        {knownRows.map(([label, value]) => (
          <div key={label} style={{ display: "contents" }}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

/**
 * Missing text is passed on as an empty string, and an empty result makes `DetailList` leave out
 * the row.
 */
const decodeHtml = (html: string | null | undefined) => HtmlParser.fix(html ?? "");

interface Props {
  player: FriendModel;
  /** Name of an entry in the list that contains the player. Used in messages. */
  singularListName?: "target" | "friend";
}

/** Shows all data that the game has sent about another player. */
export function PlayerDetails({ player, singularListName = "target" }: Props) {
  // These blocks can be missing for a player, so each use below goes through `?.` or a check
  // first.
  const { playerId, life, status, lastAction, faction, job, discord, competition } = player;
  const discordId = discord?.discordID;
  // Values that get a unit or are joined into a text need their own null check, or an unknown age
  // would show as "null days". Donator is spelled out as YES or NO because a plain false would be
  // filtered out like an unknown value. The competition score is rounded up, so 12.1 shows as 13.
  return (
    <div className="pc-details">
      <h2 className="k-line">
        <span className="k-grow" style={{ overflowWrap: "anywhere" }}>
          {player.name} [{playerId}]
        </span>
        <IconButton
          icon={mdiContentCopy}
          label="Copy the ID"
          onTap={() => copyToClipboard(String(playerId), `Your ${singularListName}'s ID [${playerId}]`)}
        />
      </h2>
      <p className="k-quiet">{player.rank}</p>
      <div className="k-line" style={{ padding: "8px 0" }}>
        <LifeOrReleaseTimeBar currentLife={life?.current} maximumLife={life?.maximum} releaseEpochSeconds={0} />
        {status?.state === "Hospital" && <Icon path={mdiHospital} className="k-red" accessibleName="In hospital" />}
      </div>
      <DetailList
        rows={[
          ["Status:", status?.state && <PlayerStatusLabel status={status} />],
          [
            "Last action:",
            lastAction && (
              <OnlineStatusMark status={lastAction.status ?? ""}>
                {lastAction.relative === "0 minutes ago" ? "now" : lastAction.relative}
              </OnlineStatusMark>
            ),
          ],
        ]}
      />
      <DetailList
        rows={[
          ["Level:", player.level],
          ["Gender:", player.gender],
          ["Age:", player.age !== null && `${player.age} days`],
          ["Awards:", player.awards !== null && `${player.awards} (you have ${UserHelper.awards})`],
          ["Donator:", player.donator === null ? null : player.donator ? "YES" : "NO"],
          ["Friends/Enemies:", player.friends !== null && `${player.friends}/${player.enemies}`],
        ]}
      />
      {faction !== null && faction.factionId !== 0 && (
        <DetailList
          rows={[
            ["Faction:", decodeHtml(faction.factionName)],
            ["Position:", decodeHtml(faction.position)],
            ["Joined:", faction.daysInFaction !== null && `${faction.daysInFaction} days ago`],
          ]}
        />
      )}
      {job !== null && job.companyId !== 0 && (
        <DetailList
          rows={[
            ["Company:", decodeHtml(job.companyName)],
            ["Position:", decodeHtml(job.job)],
          ]}
        />
      )}
      {discordId && (
        <section className="k-line">
          Discord ID
          <IconButton
            icon={mdiContentCopy}
            label="Copy the Discord ID"
            onTap={() => copyToClipboard(discordId, `Your ${singularListName}'s Discord ID (${discordId})`)}
          />
        </section>
      )}
      {competition && (
        <DetailList
          title="COMPETITION"
          rows={[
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
