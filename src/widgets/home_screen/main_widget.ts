import {
  mdiAirplane,
  mdiBellOutline,
  mdiBottleTonicPlus,
  mdiBrain,
  mdiCity,
  mdiEmailOutline,
  mdiEmoticonHappyOutline,
  mdiFlagCheckered,
  mdiFlash,
  mdiHeart,
  mdiLinkVariant,
  mdiMedicalBag,
  mdiPill,
  mdiRefresh,
  mdiWallet,
} from "@mdi/js";
import type { WidgetNews } from "../../platform/home_widgets.ts";
import { bar, draw, icon, leading, linkTo, type Part } from "./drawing.ts";

/** Actions of a widget's own buttons. */
export interface Deeds {
  reload(): void;
  /** Shows a short message above the widget for a moment. */
  say(text: string): void;
}

const bars = [
  ["energy", "Energy", "#4caf50", mdiFlash],
  ["nerve", "Nerve", "#ff5252", mdiBrain],
  ["happy", "Happy", "#ffc107", mdiEmoticonHappyOutline],
  ["life", "Life", "#2196f3", mdiHeart],
] as const;
const cooldowns = [
  ["drug", mdiPill],
  ["medical", mdiMedicalBag],
  ["booster", mdiBottleTonicPlus],
] as const;
const dots: Record<string, string> = { green: "#4caf50", red: "#f44336", blue: "#2196f3" };

export function mainWidget({ values, gameSite }: WidgetNews, isShort: boolean, deeds: Deeds): Part[] {
  const text = (key: string) => String(values[key] ?? "");
  const number = (key: string) => Number(values[key] ?? 0);

  const status = () => {
    const isFlying = ["left", "right"].includes(text("travel")) && (text("status_color") === "blue" || isGoingHome);
    const sign = isFlying ? icon(mdiAirplane) : isAbroad ? icon(mdiCity) : dot();
    const action = isFlying ? "travel:clicked" : "status:clicked";
    // Separates the time from the text, so that a long country name is cut off but the time stays visible.
    const [, words = "", time = ""] = /^(.*?)((?:\d+h )?\d+m)?$/.exec(text("status")) ?? [];
    const left = time && draw("span", { class: "time" }, time);
    return leading(action, text("status"), "status", sign, draw("span", { class: "k-cut" }, words), left);
  };
  const isGoingHome = text("status").startsWith("Repatriated");
  const isAbroad = text("travel") === "visiting" && text("status_color") === "blue";
  const dot = () => draw("i", { class: "k-dot", style: `--state: ${dots[text("status_color")] ?? "var(--quiet)"}` });

  const reload = (withTime: boolean) => {
    const look = `k-tap reload ${values.reloading === true ? "runs" : ""}`;
    const name = `Refresh, as of ${text("last_updated")}`;
    const button = draw(
      "button",
      { class: look, "aria-label": name },
      withTime && text("last_updated"),
      icon(mdiRefresh),
    );
    button.onclick = deeds.reload;
    return button;
  };
  const count = (key: string, name: string, path: string) =>
    leading(`${key}:clicked`, `${number(key)} new ${name}`, "count", icon(path), String(number(key)));

  const playersBar = ([key, name, color, path]: (typeof bars)[number]) => {
    const fill = bar(number(`${key}_current`), number(`${key}_max`), color, text(`${key}_text`));
    return leading(`${key}:box:clicked`, `${name} ${text(`${key}_text`)}`, "bar", !isShort && icon(path, "s"), fill);
  };
  const chain = () => {
    const fill = bar(number("chain_current"), number("chain_max"), "#90caf9", text("chain_text"));
    return leading("chain:box:clicked", `Chain ${text("chain_text")}`, "bar", icon(mdiLinkVariant, "s"), fill);
  };

  /** Creates a button that opens the game, or one that only shows the time left, depending on the user's setting. */
  const sayingOrLeading = (key: string, opens: boolean, said: string, sign: Element) => {
    if (opens) return leading(`${key}:clicked`, said, "icon", sign);
    const button = draw("button", { class: "k-tap icon", "aria-label": said }, sign);
    button.onclick = () => deeds.say(said);
    return button;
  };
  const cooldown = ([key, path]: (typeof cooldowns)[number]) => {
    const sign = draw("span", { class: "k-steps", style: `--s: ${number(`${key}_level`)}` }, icon(path));
    return sayingOrLeading(key, values.cooldown_tap_opens_browser === true, text(`${key}_string`), sign);
  };
  const race = () =>
    text("racing") !== "none" &&
    sayingOrLeading(
      "racing",
      values.racing_tap_opens_browser === true,
      text("racing_string"),
      icon(mdiFlagCheckered, text("racing") === "completed" ? "orange" : ""),
    );

  const shortcuts = (most: number) => {
    const places = Array.from({ length: Math.min(most, number("shortcuts_number")) }, (_, place) => place + 1);
    return places.map((place) => {
      const link = linkTo(text(`shortcut${place}_url`), gameSite);
      return draw("a", { ...link, class: "key k-cut" }, text(`shortcut${place}_name`));
    });
  };

  if (isShort) {
    const keys = values.removeShortcutsOneRowLayout === true ? [] : shortcuts(2);
    const rest = keys.length > 0 ? keys : [chain()];
    return [
      draw("div", { class: "row" }, status(), ...cooldowns.map(cooldown), reload(false)),
      draw("div", { class: "row" }, ...bars.slice(0, 2).map(playersBar), ...rest),
    ];
  }
  const money = draw("span", { class: "money" }, icon(mdiWallet), text("money"));
  const keys = shortcuts(9);
  return [
    draw(
      "div",
      { class: "row" },
      status(),
      count("messages", "messages", mdiEmailOutline),
      count("events", "events", mdiBellOutline),
      reload(true),
    ),
    draw("div", { class: "bars" }, ...bars.map(playersBar)),
    chain(),
    draw(
      "div",
      { class: "row" },
      values.money_enabled !== false && money,
      draw("span", { class: "k-grow" }),
      ...cooldowns.map(cooldown),
      race(),
    ),
    keys.length > 0 && draw("div", { class: "keys" }, ...keys),
  ];
}
