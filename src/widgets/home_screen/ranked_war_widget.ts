/*
 * Draws the ranked war widget as a single link to the war page, with content that depends on the
 * state of the war. An upcoming war shows the two factions and a countdown, an active one shows
 * both scores as bars with the target and the chain, and a finished one shows the winner and the
 * final score. Without a war, a short note takes their place.
 */
import { mdiBullseyeArrow, mdiLinkVariant, mdiSwordCross, mdiTrophy } from "@mdi/js";
import type { MessageToWidget } from "../../platform/home_widgets.ts";
import { formatInteger } from "../../utils/numbers.ts";
import {
  createElement,
  createIcon,
  createProgressBar,
  type ElementChild,
  getGameOrWebLinkAttributes,
} from "./widget_elements.ts";

export function createRankedWarWidgetElements({ values, gameSite }: MessageToWidget): ElementChild[] {
  // Absent values become an empty text, or 0 in `getScore`, so they never appear as "undefined".
  const getText = (key: string) => String(values[key] ?? "");
  const getScore = (key: string) => Number(values[key] ?? 0);
  // `||` is needed here because `getText` returns an empty text for a missing tag, which `??`
  // would keep.
  const userFaction = getText("rw_player_faction_tag") || "Your faction";
  const enemyFaction = getText("rw_enemy_faction_name");

  /**
   * The score at which a bar is full. This isn't simply the target, because the target is a lead, and both scores can
   * be far above it.
   */
  const maxScore = Math.max(...["rw_target_score", "rw_player_score", "rw_enemy_score"].map(getScore));
  // Both rows share `maxScore`, so their bars can be compared. With a target of 5000 and scores of
  // 12,000 and 9000, both are measured against 12,000.
  const createScoreRow = (name: string, key: string, color: string) =>
    createElement(
      "div",
      { class: "side" },
      createElement("b", { class: "k-cut" }, name),
      createProgressBar(getScore(key), maxScore, color, formatInteger(getScore(key))),
    );
  const createLine = (...parts: ElementChild[]) => createElement("p", { class: "k-cut" }, ...parts);
  const createGreyText = (content: string) => createElement("span", { class: "quiet" }, content);
  const createBoldText = (content: string) => createElement("b", {}, content);

  // The entries are functions so that only the content of the current state is built. The keys
  // must match the values of `rw_state`.
  const contentByState: Record<string, () => ElementChild[]> = {
    upcoming: () => [
      createIcon(mdiSwordCross, "l orange"),
      createElement(
        "div",
        {},
        createLine(createBoldText(userFaction), createGreyText(" vs "), createBoldText(enemyFaction)),
        createLine(createGreyText(getText("rw_date_string"))),
      ),
      createElement(
        "div",
        { class: `end ${values.rw_upcoming_soon === true ? "orange" : ""}`, style: "flex: none" },
        createBoldText(getText("rw_countdown_string")),
      ),
    ],
    active: () => [
      createIcon(mdiSwordCross, "l orange"),
      createElement(
        "div",
        {},
        createScoreRow(userFaction, "rw_player_score", "#4caf50"),
        createScoreRow(enemyFaction, "rw_enemy_score", "#f44336"),
      ),
      createElement(
        "div",
        { class: "end", style: "flex: none" },
        createElement(
          "span",
          { class: "quiet" },
          createIcon(mdiBullseyeArrow, "s", "Target"),
          formatInteger(getScore("rw_target_score")),
        ),
        createElement(
          "span",
          { class: "blue" },
          createIcon(mdiLinkVariant, "s", "Chain"),
          formatInteger(getScore("rw_player_chain")),
        ),
      ),
    ],
    // The user's faction comes first in the score line even if it lost. The line above names the
    // winner.
    finished: () => {
      const scores = `${userFaction} ${formatInteger(getScore("rw_player_score"))} - ${formatInteger(getScore("rw_enemy_score"))}`;
      return [
        createIcon(mdiTrophy, "l quiet"),
        createElement(
          "div",
          {},
          createLine(createBoldText(getText("rw_winner"))),
          createLine(createGreyText(`${scores} · ${getText("rw_end_date_string")}`)),
        ),
      ];
    },
  };
  const hasWar = values.rw_widget_visibility === true;
  // A state without an entry gives undefined, and the link below is then drawn without content
  // instead of failing.
  const parts = hasWar
    ? contentByState[getText("rw_state")]?.()
    : [createIcon(mdiSwordCross, "l quiet"), createElement("div", {}, createGreyText("No ranked war"))];
  return [
    createElement(
      "a",
      { ...getGameOrWebLinkAttributes(`${gameSite}/factions.php?step=your#/war/rank`, gameSite), class: "war" },
      ...(parts ?? []),
    ),
  ];
}
