import { mdiBullseyeArrow, mdiLinkVariant, mdiSwordCross, mdiTrophy } from "@mdi/js";
import type { WidgetUpdate } from "../../platform/home_widgets.ts";
import { formatInteger } from "../../utils/numbers.ts";
import {
  createElement,
  createIcon,
  createProgressBar,
  type ElementContent,
  getLinkAttributes,
} from "./widget_elements.ts";

export function createRankedWarWidget({ values, gameSite }: WidgetUpdate): ElementContent[] {
  const text = (key: string) => String(values[key] ?? "");
  const score = (key: string) => Number(values[key] ?? 0);
  const userFaction = text("rw_player_faction_tag") || "Your faction";
  const enemy = text("rw_enemy_faction_name");

  /**
   * Full length of the score bars. This isn't simply the target, because the target is a lead, and both scores can be
   * far above it.
   */
  const maxScore = Math.max(...["rw_target_score", "rw_player_score", "rw_enemy_score"].map(score));
  const createScoreRow = (name: string, key: string, color: string) =>
    createElement(
      "div",
      { class: "side" },
      createElement("b", { class: "k-cut" }, name),
      createProgressBar(score(key), maxScore, color, formatInteger(score(key))),
    );
  const createLine = (...parts: ElementContent[]) => createElement("p", { class: "k-cut" }, ...parts);
  const createGreyText = (said: string) => createElement("span", { class: "quiet" }, said);
  const createBoldText = (said: string) => createElement("b", {}, said);

  const contentByState: Record<string, () => ElementContent[]> = {
    upcoming: () => [
      createIcon(mdiSwordCross, "l orange"),
      createElement(
        "div",
        {},
        createLine(createBoldText(userFaction), createGreyText(" vs "), createBoldText(enemy)),
        createLine(createGreyText(text("rw_date_string"))),
      ),
      createElement(
        "div",
        { class: `end ${values.rw_upcoming_soon === true ? "orange" : ""}`, style: "flex: none" },
        createBoldText(text("rw_countdown_string")),
      ),
    ],
    active: () => [
      createIcon(mdiSwordCross, "l orange"),
      createElement(
        "div",
        {},
        createScoreRow(userFaction, "rw_player_score", "#4caf50"),
        createScoreRow(enemy, "rw_enemy_score", "#f44336"),
      ),
      createElement(
        "div",
        { class: "end", style: "flex: none" },
        createElement(
          "span",
          { class: "quiet" },
          createIcon(mdiBullseyeArrow, "s", "Target"),
          formatInteger(score("rw_target_score")),
        ),
        createElement(
          "span",
          { class: "blue" },
          createIcon(mdiLinkVariant, "s", "Chain"),
          formatInteger(score("rw_player_chain")),
        ),
      ),
    ],
    finished: () => {
      const scores = `${userFaction} ${formatInteger(score("rw_player_score"))} - ${formatInteger(score("rw_enemy_score"))}`;
      return [
        createIcon(mdiTrophy, "l quiet"),
        createElement(
          "div",
          {},
          createLine(createBoldText(text("rw_winner"))),
          createLine(createGreyText(`${scores} · ${text("rw_end_date_string")}`)),
        ),
      ];
    },
  };
  const hasWar = values.rw_widget_visibility === true;
  const parts = hasWar
    ? contentByState[text("rw_state")]?.()
    : [createIcon(mdiSwordCross, "l quiet"), createElement("div", {}, createGreyText("No ranked war"))];
  return [
    createElement(
      "a",
      { ...getLinkAttributes(`${gameSite}/factions.php?step=your#/war/rank`, gameSite), class: "war" },
      ...(parts ?? []),
    ),
  ];
}
