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
import type { WidgetUpdate } from "../../platform/home_widgets.ts";
import {
  createAppLink,
  createElement,
  createIcon,
  createProgressBar,
  type ElementContent,
  getLinkAttributes,
} from "./widget_elements.ts";

/** Actions of a widget's own buttons. */
export interface WidgetActions {
  reload(): void;
  /** Shows a short message above the widget for a moment. */
  showMessage(text: string): void;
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
const statusColors: Record<string, string> = { green: "#4caf50", red: "#f44336", blue: "#2196f3" };

export function createMainWidget(
  { values, gameSite }: WidgetUpdate,
  isShort: boolean,
  actions: WidgetActions,
): ElementContent[] {
  const text = (key: string) => String(values[key] ?? "");
  const number = (key: string) => Number(values[key] ?? 0);

  const status = () => {
    const isFlying = ["left", "right"].includes(text("travel")) && (text("status_color") === "blue" || isGoingHome);
    const statusIcon = isFlying ? createIcon(mdiAirplane) : isAbroad ? createIcon(mdiCity) : createStatusDot();
    const action = isFlying ? "travel:clicked" : "status:clicked";
    // Separates the time from the text, so that a long country name is cut off but the time stays visible.
    const [, words = "", time = ""] = /^(.*?)((?:\d+h )?\d+m)?$/.exec(text("status")) ?? [];
    const left = time && createElement("span", { class: "time" }, time);
    return createAppLink(
      action,
      text("status"),
      "status",
      statusIcon,
      createElement("span", { class: "k-cut" }, words),
      left,
    );
  };
  const isGoingHome = text("status").startsWith("Repatriated");
  const isAbroad = text("travel") === "visiting" && text("status_color") === "blue";
  const createStatusDot = () =>
    createElement("i", { class: "k-dot", style: `--state: ${statusColors[text("status_color")] ?? "var(--quiet)"}` });

  const createReloadButton = (withTime: boolean) => {
    const className = `k-tap reload ${values.reloading === true ? "runs" : ""}`;
    const name = `Refresh, as of ${text("last_updated")}`;
    const button = createElement(
      "button",
      { class: className, "aria-label": name },
      withTime && text("last_updated"),
      createIcon(mdiRefresh),
    );
    button.onclick = actions.reload;
    return button;
  };
  const createCountLink = (key: string, name: string, path: string) =>
    createAppLink(`${key}:clicked`, `${number(key)} new ${name}`, "count", createIcon(path), String(number(key)));

  const createBar = ([key, name, color, path]: (typeof bars)[number]) => {
    const fill = createProgressBar(number(`${key}_current`), number(`${key}_max`), color, text(`${key}_text`));
    return createAppLink(
      `${key}:box:clicked`,
      `${name} ${text(`${key}_text`)}`,
      "bar",
      !isShort && createIcon(path, "s"),
      fill,
    );
  };
  const createChainBar = () => {
    const fill = createProgressBar(number("chain_current"), number("chain_max"), "#90caf9", text("chain_text"));
    return createAppLink(
      "chain:box:clicked",
      `Chain ${text("chain_text")}`,
      "bar",
      createIcon(mdiLinkVariant, "s"),
      fill,
    );
  };

  /** Creates a button that opens the game, or one that only shows the time left, depending on the user's setting. */
  const createTimeButton = (key: string, opens: boolean, message: string, iconElement: Element) => {
    if (opens) return createAppLink(`${key}:clicked`, message, "icon", iconElement);
    const button = createElement("button", { class: "k-tap icon", "aria-label": message }, iconElement);
    button.onclick = () => actions.showMessage(message);
    return button;
  };
  const createCooldownButton = ([key, path]: (typeof cooldowns)[number]) => {
    const sign = createElement("span", { class: "k-steps", style: `--s: ${number(`${key}_level`)}` }, createIcon(path));
    return createTimeButton(key, values.cooldown_tap_opens_browser === true, text(`${key}_string`), sign);
  };
  const createRaceButton = () =>
    text("racing") !== "none" &&
    createTimeButton(
      "racing",
      values.racing_tap_opens_browser === true,
      text("racing_string"),
      createIcon(mdiFlagCheckered, text("racing") === "completed" ? "orange" : ""),
    );

  const createShortcuts = (maxCount: number) => {
    const places = Array.from({ length: Math.min(maxCount, number("shortcuts_number")) }, (_, place) => place + 1);
    return places.map((place) => {
      const link = getLinkAttributes(text(`shortcut${place}_url`), gameSite);
      return createElement("a", { ...link, class: "key k-cut" }, text(`shortcut${place}_name`));
    });
  };

  if (isShort) {
    const keys = values.removeShortcutsOneRowLayout === true ? [] : createShortcuts(2);
    const rest = keys.length > 0 ? keys : [createChainBar()];
    return [
      createElement(
        "div",
        { class: "row" },
        status(),
        ...cooldowns.map(createCooldownButton),
        createReloadButton(false),
      ),
      createElement("div", { class: "row" }, ...bars.slice(0, 2).map(createBar), ...rest),
    ];
  }
  const money = createElement("span", { class: "money" }, createIcon(mdiWallet), text("money"));
  const keys = createShortcuts(9);
  return [
    createElement(
      "div",
      { class: "row" },
      status(),
      createCountLink("messages", "messages", mdiEmailOutline),
      createCountLink("events", "events", mdiBellOutline),
      createReloadButton(true),
    ),
    createElement("div", { class: "bars" }, ...bars.map(createBar)),
    createChainBar(),
    createElement(
      "div",
      { class: "row" },
      values.money_enabled !== false && money,
      createElement("span", { class: "k-grow" }),
      ...cooldowns.map(createCooldownButton),
      createRaceButton(),
    ),
    keys.length > 0 && createElement("div", { class: "keys" }, ...keys),
  ];
}
