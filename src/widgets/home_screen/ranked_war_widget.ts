import { mdiBullseyeArrow, mdiLinkVariant, mdiSwordCross, mdiTrophy } from "@mdi/js";
import type { WidgetNews } from "../../platform/home_widgets.ts";
import { formatInteger } from "../../utils/numbers.ts";
import { bar, draw, icon, linkTo, type Part } from "./drawing.ts";

export function rankedWarWidget({ values, gameSite }: WidgetNews): Part[] {
  const text = (key: string) => String(values[key] ?? "");
  const score = (key: string) => Number(values[key] ?? 0);
  const own = text("rw_player_faction_tag") || "Your faction";
  const enemy = text("rw_enemy_faction_name");

  /**
   * Full length of the score bars. This isn't simply the target, because the target is a lead, and both scores can be
   * far above it.
   */
  const most = Math.max(...["rw_target_score", "rw_player_score", "rw_enemy_score"].map(score));
  const side = (name: string, key: string, color: string) =>
    draw(
      "div",
      { class: "side" },
      draw("b", { class: "k-cut" }, name),
      bar(score(key), most, color, formatInteger(score(key))),
    );
  const line = (...parts: Part[]) => draw("p", { class: "k-cut" }, ...parts);
  const quiet = (said: string) => draw("span", { class: "quiet" }, said);
  const bold = (said: string) => draw("b", {}, said);

  const shown: Record<string, () => Part[]> = {
    upcoming: () => [
      icon(mdiSwordCross, "l orange"),
      draw("div", {}, line(bold(own), quiet(" vs "), bold(enemy)), line(quiet(text("rw_date_string")))),
      draw(
        "div",
        { class: `end ${values.rw_upcoming_soon === true ? "orange" : ""}`, style: "flex: none" },
        bold(text("rw_countdown_string")),
      ),
    ],
    active: () => [
      icon(mdiSwordCross, "l orange"),
      draw("div", {}, side(own, "rw_player_score", "#4caf50"), side(enemy, "rw_enemy_score", "#f44336")),
      draw(
        "div",
        { class: "end", style: "flex: none" },
        draw(
          "span",
          { class: "quiet" },
          icon(mdiBullseyeArrow, "s", "Target"),
          formatInteger(score("rw_target_score")),
        ),
        draw("span", { class: "blue" }, icon(mdiLinkVariant, "s", "Chain"), formatInteger(score("rw_player_chain"))),
      ),
    ],
    finished: () => {
      const scores = `${own} ${formatInteger(score("rw_player_score"))} - ${formatInteger(score("rw_enemy_score"))}`;
      return [
        icon(mdiTrophy, "l quiet"),
        draw("div", {}, line(bold(text("rw_winner"))), line(quiet(`${scores} · ${text("rw_end_date_string")}`))),
      ];
    },
  };
  const isThere = values.rw_widget_visibility === true;
  const parts = isThere
    ? shown[text("rw_state")]?.()
    : [icon(mdiSwordCross, "l quiet"), draw("div", {}, quiet("No ranked war"))];
  return [
    draw("a", { ...linkTo(`${gameSite}/factions.php?step=your#/war/rank`, gameSite), class: "war" }, ...(parts ?? [])),
  ];
}
