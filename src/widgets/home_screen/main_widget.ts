/*
 * Turns the values sent to the home screen widget into its elements, either as two short rows or
 * as the full layout. Values are looked up by keys put together from a short name, such as
 * `energy` and `_max`, and the same names form the links that taps open. Small functions build one
 * element each, and the two return statements at the end arrange them. Nothing is kept between
 * calls, so new values need a new call. The refresh button and, depending on settings, the time
 * buttons call back through `actions` instead of opening a link.
 */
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
  mdiPlusBoxOutline,
  mdiRefresh,
  mdiWallet,
} from "@mdi/js";
import type { MessageToWidget } from "../../platform/home_widgets.ts";
import {
  createAppLink,
  createElement,
  createIcon,
  createProgressBar,
  type ElementChild,
  getGameOrWebLinkAttributes,
} from "./widget_elements.ts";

/** Actions of a widget's own buttons. */
export interface WidgetActionCallbacks {
  requestNewValues(): void;
  /** Shows a short message above the widget for a moment. */
  showMessage(text: string): void;
}

/**
 * The first item of each entry is the prefix of its value keys and of its link. The order counts:
 * the short layout shows only the first two bars.
 */
const statusBars = [
  ["energy", "Energy", "#4caf50", mdiFlash],
  ["nerve", "Nerve", "#ff5252", mdiBrain],
  ["happy", "Happy", "#ffc107", mdiEmoticonHappyOutline],
  ["life", "Life", "#2196f3", mdiHeart],
] as const;
/**
 * The names are prefixes too: `drug` leads to `drug_level`, `drug_string` and the link
 * `drug:clicked`.
 */
const cooldownIcons = [
  ["drug", mdiPill],
  ["medical", mdiMedicalBag],
  ["booster", mdiBottleTonicPlus],
] as const;
const cssColorsByGameColor: Record<string, string> = { green: "#4caf50", red: "#f44336", blue: "#2196f3" };

export function createMainWidgetElements(
  { values, gameSite }: MessageToWidget,
  hasShortLayout: boolean,
  actions: WidgetActionCallbacks,
): ElementChild[] {
  // An absent value becomes an empty text here and 0 in `getNumber`, so the widget can be drawn
  // before all values are known.
  const getText = (key: string) => String(values[key] ?? "");
  const getNumber = (key: string) => Number(values[key] ?? 0);

  // Uses `isGoingHome`, `isAbroad` and `createStatusDot`, which are declared further down. This
  // works because it is called only in the return statements. A call above those declarations
  // would throw.
  const createStatusLink = () => {
    // A direction alone isn't enough: the status must also be blue or begin with "Repatriated".
    // Otherwise the dot or the city is shown and the link leads to the status instead of the
    // travel page.
    const isFlying =
      ["left", "right"].includes(getText("travel")) && (getText("status_color") === "blue" || isGoingHome);
    const statusIcon = isFlying ? createIcon(mdiAirplane) : isAbroad ? createIcon(mdiCity) : createStatusDot();
    const action = isFlying ? "travel:clicked" : "status:clicked";
    // Separates the time from the text, so that a long country name is cut off but the time stays visible.
    const [, statusText = "", time = ""] = /^(.*?)((?:\d+h )?\d+m)?$/.exec(getText("status")) ?? [];
    // "Traveling to Mexico 1h 5m" gives the time "1h 5m", while "Okay" gives an empty one and no
    // time element is created.
    const timeElement = time && createElement("span", { class: "time" }, time);
    return createAppLink(
      action,
      getText("status"),
      "status",
      statusIcon,
      createElement("span", { class: "k-cut" }, statusText),
      timeElement,
    );
  };
  const isGoingHome = getText("status").startsWith("Repatriated");
  // A visitor abroad whose status has another color gets the colored dot, so that the color isn't
  // lost behind the city icon.
  const isAbroad = getText("travel") === "visiting" && getText("status_color") === "blue";
  const createStatusDot = () =>
    createElement("i", {
      class: "k-dot",
      style: `--state: ${cssColorsByGameColor[getText("status_color")] ?? "var(--quiet)"}`,
    });

  // Without `hasTime` the time isn't visible, but screen readers still get it from the button's
  // label.
  const createReloadButton = (hasTime: boolean) => {
    const className = `k-tap reload ${values.reloading === true ? "runs" : ""}`;
    const name = `Refresh, as of ${getText("last_updated")}`;
    const button = createElement(
      "button",
      { class: className, "aria-label": name },
      hasTime && getText("last_updated"),
      createIcon(mdiRefresh),
    );
    // Passed on as a bare function, so the browser calls it with the click event and the button as
    // `this`. An implementation must not depend on its own `this`.
    button.onclick = actions.requestNewValues;
    return button;
  };
  const createCountLink = (key: string, name: string, path: string) =>
    createAppLink(`${key}:clicked`, `${getNumber(key)} new ${name}`, "count", createIcon(path), String(getNumber(key)));

  // For `energy` this reads `energy_current`, `energy_max` and `energy_text`, and links to
  // `energy:box:clicked`. The short layout leaves out the icon, which gives the bar more room.
  const createBar = ([key, name, color, path]: (typeof statusBars)[number]) => {
    const progressBar = createProgressBar(
      getNumber(`${key}_current`),
      getNumber(`${key}_max`),
      color,
      getText(`${key}_text`),
    );
    return createAppLink(
      `${key}:box:clicked`,
      `${name} ${getText(`${key}_text`)}`,
      "bar",
      !hasShortLayout && createIcon(path, "s"),
      progressBar,
    );
  };
  // Follows the same key pattern as the status bars but isn't in their list, because it keeps its
  // icon in the short layout and is placed separately.
  const createChainBar = () => {
    const progressBar = createProgressBar(
      getNumber("chain_current"),
      getNumber("chain_max"),
      "#90caf9",
      getText("chain_text"),
    );
    return createAppLink(
      "chain:box:clicked",
      `Chain ${getText("chain_text")}`,
      "bar",
      createIcon(mdiLinkVariant, "s"),
      progressBar,
    );
  };

  /** Creates a button that opens the game, or one that only shows the time left, depending on the user's setting. */
  const createTimeButton = (key: string, opensGame: boolean, message: string, iconElement: Element) => {
    // In this case the message is only the link's label for screen readers. Otherwise a tap shows
    // it.
    if (opensGame) return createAppLink(`${key}:clicked`, message, "icon", iconElement);
    const button = createElement("button", { class: "k-tap icon", "aria-label": message }, iconElement);
    button.onclick = () => actions.showMessage(message);
    return button;
  };
  // The level reaches the style sheet as `--s`, with 0 if there is none.
  const createCooldownButton = ([key, path]: (typeof cooldownIcons)[number]) => {
    const cooldownIcon = createElement(
      "span",
      { class: "k-steps", style: `--s: ${getNumber(`${key}_level`)}` },
      createIcon(path),
    );
    return createTimeButton(key, values.cooldown_tap_opens_browser === true, getText(`${key}_string`), cooldownIcon);
  };
  // Returns false instead of an element when the value is "none". A missing value isn't "none" and
  // still creates the button.
  const createRaceButton = () =>
    getText("racing") !== "none" &&
    createTimeButton(
      "racing",
      values.racing_tap_opens_browser === true,
      getText("racing_string"),
      createIcon(mdiFlagCheckered, getText("racing") === "completed" ? "orange" : ""),
    );

  // Shortcut keys count from 1. With 3 saved shortcuts and a `maxCount` of 2, this reads
  // `shortcut1_` and `shortcut2_`. With none saved the list is empty, which both layouts use to
  // choose something else to show.
  const createShortcuts = (maxCount: number) => {
    const shortcutNumbers = Array.from(
      { length: Math.min(maxCount, getNumber("shortcuts_number")) },
      (_, index) => index + 1,
    );
    return shortcutNumbers.map((shortcutNumber) => {
      const linkAttributes = getGameOrWebLinkAttributes(getText(`shortcut${shortcutNumber}_url`), gameSite);
      return createElement("a", { ...linkAttributes, class: "key k-cut" }, getText(`shortcut${shortcutNumber}_name`));
    });
  };

  const createShortcutEditorLink = (className: string, content: Element | string) =>
    createAppLink("shortcuts:clicked", "Add shortcuts", className, content);

  if (hasShortLayout) {
    // Shortcuts take the place of the chain bar here. Without any, the chain bar appears together
    // with a link for adding some, but if the user has removed shortcuts from this layout, the
    // chain bar stands alone.
    const areShortcutsRemoved = values.removeShortcutsOneRowLayout === true;
    const shortcutLinks = areShortcutsRemoved ? [] : createShortcuts(2);
    const lastElements =
      shortcutLinks.length > 0
        ? shortcutLinks
        : [createChainBar(), !areShortcutsRemoved && createShortcutEditorLink("icon", createIcon(mdiPlusBoxOutline))];
    return [
      createElement(
        "div",
        { class: "row" },
        createStatusLink(),
        ...cooldownIcons.map(createCooldownButton),
        createReloadButton(false),
      ),
      createElement("div", { class: "row" }, ...statusBars.slice(0, 2).map(createBar), ...lastElements),
    ];
  }
  // Created in any case, but left out below if `money_enabled` is exactly false. A missing setting
  // shows the money.
  const moneyElement = createElement("span", { class: "money" }, createIcon(mdiWallet), getText("money"));
  const shortcutLinks = createShortcuts(9);
  return [
    createElement(
      "div",
      { class: "row" },
      createStatusLink(),
      createCountLink("messages", "messages", mdiEmailOutline),
      createCountLink("events", "events", mdiBellOutline),
      createReloadButton(true),
    ),
    createElement("div", { class: "bars" }, ...statusBars.map(createBar)),
    createChainBar(),
    createElement(
      "div",
      { class: "row" },
      values.money_enabled !== false && moneyElement,
      createElement("span", { class: "k-grow" }),
      ...cooldownIcons.map(createCooldownButton),
      createRaceButton(),
    ),
    shortcutLinks.length > 0
      ? createElement("div", { class: "keys" }, ...shortcutLinks)
      : createShortcutEditorLink("key wide", "Add shortcuts"),
  ];
}
