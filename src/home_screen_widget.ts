// Script of a home screen widget: a small page that only shows the values which the host collects for it. Unlike the
// app, it can be open on several devices at the same time.
import "@fontsource-variable/sofia-sans/wght.css";
import { heartbeatToWidgetsMs, type MessageFromWidget, type MessageToWidget } from "./platform/home_widgets.ts";
import { getConnectionToken } from "./sign_in.ts";
import { createMainWidgetElements } from "./widgets/home_screen/main_widget.ts";
import { createRankedWarWidgetElements } from "./widgets/home_screen/ranked_war_widget.ts";
import { createElement, type ElementChild } from "./widgets/home_screen/widget_elements.ts";

/** Time without a message from the host after which the connection counts as lost. */
const maxHostSilenceMs = heartbeatToWidgetsMs * 2.5;
const reconnectDelayMs = 3000;
/**
 * How often an open widget with an error requests new values, so that the error disappears once the game responds
 * again.
 */
const errorRefreshIntervalMs = 30_000;
const messageDurationMs = 4000;
const maxRedrawDelayMs = 1000;
const maxFailedSockets = 2;

const hostUnreachableText = "Your computer can't be reached.";
/** Safari loads pages from a host whose certificate it doesn't trust, but refuses WebSockets. */
const untrustedHostText =
  "This browser can't connect to your computer. It may not trust your computer's certificate yet.";
/** Windows below this height get the short layout. */
const minTallHeight = 240;

const isWarWidget = location.pathname === "/widgets/war";
const widgetName = isWarWidget ? "HomeWidgetRankedWar" : "HomeWidgetZendraKuvo";
const widgetElement = document.querySelector("main")!;

let socket: WebSocket | undefined;
let connectionAttemptNumber = 0;
/** Consecutive WebSockets that failed to open although the host responded to requests. */
let socketFailuresDespiteHostReply = 0;
let latestWidgetData: MessageToWidget | undefined;
let connectionState: "connecting" | "open" | "lost" | "refused" = "connecting";
let shownMessage = "";
/** Ends a connection without messages, or starts the next attempt after a lost connection. */
let hostSilenceOrReconnectTimer: ReturnType<typeof setTimeout> | undefined;
let messageTimer: ReturnType<typeof setTimeout> | undefined;
/**
 * Whether the user has opened the widget, as opposed to the browser restoring an old page. Only the user can bring back
 * a removed widget. Stays true until the host confirms, because the host may stop before it receives the message.
 */
let hasToReportWidgetOpened = performance
  .getEntriesByType("navigation")
  .some((entry) => (entry as PerformanceNavigationTiming).type === "navigate");

/** Whether this page runs as an installed app, which users open from a home screen. */
const isInstalled = matchMedia("(display-mode: standalone)").matches;

function sendToHostIfConnected(message: MessageFromWidget) {
  if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
}

function setConnectionState(newState: typeof connectionState) {
  connectionState = newState;
  redraw();
}

async function reconnectIfVisible() {
  disconnect();
  if (document.hidden) return;
  const currentAttempt = connectionAttemptNumber;
  const token = await getConnectionToken().catch(() => undefined);
  if (currentAttempt !== connectionAttemptNumber) return;
  if (token === undefined) return onConnectionLost();
  if (token === null) return setConnectionState("refused");
  hostSilenceOrReconnectTimer = setTimeout(onConnectionLost, maxHostSilenceMs);
  const newSocket = new WebSocket(`${location.origin.replace("http", "ws")}/widgets`, [token]);
  socket = newSocket;
  socketFailuresDespiteHostReply++;
  newSocket.onopen = () => {
    socketFailuresDespiteHostReply = 0;
    sendToHostIfConnected({ widget: widgetName, opened: hasToReportWidgetOpened, isInstalled });
  };
  newSocket.onmessage = ({ data }) => {
    clearTimeout(hostSilenceOrReconnectTimer);
    hostSilenceOrReconnectTimer = setTimeout(onConnectionLost, maxHostSilenceMs);
    const widgetUpdate = JSON.parse(data) as MessageToWidget | null;
    if (!widgetUpdate) return;
    // Reloads the page after an update of the app, because this old page may not understand the new values.
    if (latestWidgetData && latestWidgetData.buildNumber !== widgetUpdate.buildNumber) return location.reload();
    latestWidgetData = widgetUpdate;
    if (widgetUpdate.isPlaced) hasToReportWidgetOpened = false;
    setConnectionState("open");
  };
  newSocket.onclose = () => newSocket === socket && onConnectionLost();
}

function disconnect() {
  connectionAttemptNumber++;
  clearTimeout(hostSilenceOrReconnectTimer);
  const oldSocket = socket;
  socket = undefined;
  oldSocket?.close();
}

function onConnectionLost() {
  disconnect();
  setConnectionState("lost");
  hostSilenceOrReconnectTimer = setTimeout(reconnectIfVisible, reconnectDelayMs);
}

function restoreRemovedWidget() {
  hasToReportWidgetOpened = true;
  if (socket?.readyState === WebSocket.OPEN)
    sendToHostIfConnected({ widget: widgetName, opened: hasToReportWidgetOpened });
  else void reconnectIfVisible();
}

const widgetActionCallbacks = {
  requestNewValues() {
    if (connectionState === "open") sendToHostIfConnected({ link: "kuvoWidget://reload_clicked" });
    else void reconnectIfVisible();
  },
  showMessage(text: string) {
    const hideMessage = () => {
      shownMessage = "";
      redraw();
    };
    shownMessage = text;
    clearTimeout(messageTimer);
    messageTimer = setTimeout(hideMessage, messageDurationMs);
    redraw();
  },
};

function createMessageElement(text: string, buttonText?: string, onTap?: () => void): HTMLElement {
  const buttonElement = buttonText && createElement("button", { class: "k-tap key" }, buttonText);
  if (buttonElement && onTap) buttonElement.onclick = onTap;
  return createElement("div", { class: "note" }, createElement("p", {}, text), buttonElement);
}

let signInLinkForm: HTMLElement | undefined;
/**
 * Creates a form for the address with the sign-in code. A web app on an iPhone's home screen has no address bar and
 * doesn't share its browser's sign-in.
 */
function createSignInLinkForm(): HTMLElement {
  const addressField = createElement("input", {
    "aria-label": "Address",
    placeholder: "Address",
    autocomplete: "off",
    autocapitalize: "none",
    autocorrect: "off",
  }) as HTMLInputElement;
  const signInWithAddress = async () => {
    const token = await getConnectionToken(addressField.value).catch(() => undefined);
    if (!token)
      return widgetActionCallbacks.showMessage(
        token === null ? "This address is wrong or no longer valid." : "Try again later.",
      );
    hasToReportWidgetOpened = true;
    setConnectionState("connecting");
    await reconnectIfVisible();
  };
  const signInNote = createMessageElement(
    "This browser isn't let in yet. The app's settings show an address for it under “Home screen widget”.",
    "Let me in",
    () => void signInWithAddress(),
  );
  signInNote.querySelector("button")!.before(addressField);
  return signInNote;
}

/** Returns the error that the host got when it last requested values from the game, or "" if there was none. */
function getUpdateErrorText({ values }: MessageToWidget): string {
  if (isWarWidget) return String(values.rw_error ?? "");
  return values.error_layout_visibility === true ? String(values.error_message ?? "") : "";
}

function createContentElements(): ElementChild[] {
  if (connectionState === "refused") {
    signInLinkForm ??= createSignInLinkForm();
    return [signInLinkForm];
  }
  if (!latestWidgetData && socketFailuresDespiteHostReply >= maxFailedSockets)
    return [createMessageElement(untrustedHostText, "Show how", () => location.assign("/trust"))];
  if (!latestWidgetData) return [createMessageElement(connectionState === "lost" ? hostUnreachableText : "")];
  const { values, isPlaced } = latestWidgetData;
  if (!isPlaced) return [createMessageElement("You have removed this widget.", "Place it again", restoreRemovedWidget)];
  const hasValues = isWarWidget ? values.rw_widget_visibility !== undefined : values.status !== undefined;
  const error = connectionState === "lost" ? hostUnreachableText : getUpdateErrorText(latestWidgetData);
  if (!hasValues || values.player === 0)
    return [
      error
        ? createMessageElement(error, "Refresh", widgetActionCallbacks.requestNewValues)
        : createMessageElement("Loading..."),
    ];
  const hasShortLayout = location.pathname === "/widgets/short" || innerHeight < minTallHeight;
  const valueElements = isWarWidget
    ? createRankedWarWidgetElements(latestWidgetData)
    : createMainWidgetElements(latestWidgetData, hasShortLayout, widgetActionCallbacks);
  if (!error) return valueElements;
  return [
    createElement("p", { class: "error", role: "status" }, error),
    createElement("div", { class: "old" }, ...valueElements),
  ];
}

/** Set while a pointer is pressed. Redrawing waits until this timer has ended. */
let redrawAfterPressTimer: ReturnType<typeof setTimeout> | undefined;
let isRedrawPostponed = false;
/**
 * Delays redrawing while a pointer is pressed. A mouse click is lost if the pressed element is replaced before the
 * release.
 */
function delayRedrawWhilePressed(event: Event) {
  const onPressReleased = () => {
    redrawAfterPressTimer = undefined;
    if (isRedrawPostponed) redraw();
  };
  clearTimeout(redrawAfterPressTimer);
  // Redraws only after the click event that follows the release. After a long press that opens the browser's menu, no
  // release event may come, so a timer ends the delay.
  redrawAfterPressTimer = setTimeout(onPressReleased, event.type === "pointerdown" ? maxRedrawDelayMs : 0);
}

/**
 * Identifies a control, so that the keyboard focus returns to it after redrawing. Texts after a comma or colon change
 * with the values.
 */
const getControlKey = (one: Element) =>
  one.getAttribute("href") ?? one.getAttribute("aria-label")?.split(/[,:]/)[0] ?? one.textContent;

function redraw() {
  isRedrawPostponed = redrawAfterPressTimer !== undefined;
  if (isRedrawPostponed) return;
  // Sets the theme once values have arrived. Until then, the page keeps the theme that the host has put into it.
  if (latestWidgetData) document.documentElement.classList.toggle("dark", latestWidgetData.values.darkMode === true);
  const focusedElement = document.activeElement;
  const focusedKey =
    focusedElement !== null && widgetElement.contains(focusedElement) ? getControlKey(focusedElement) : null;
  widgetElement.replaceChildren(
    ...createContentElements().filter((part) => part !== false && part !== undefined),
    ...(shownMessage ? [createElement("p", { class: "said", role: "status" }, shownMessage)] : []),
  );
  if (focusedKey === null) return;
  const elementToFocus = [...widgetElement.querySelectorAll<HTMLElement>("a, button, input")].find(
    (one) => getControlKey(one) === focusedKey,
  );
  // Restores the focus without scrolling, because the user may have scrolled since pressing the control.
  elementToFocus?.focus({ preventScroll: true });
}

for (const type of ["pointerdown", "pointerup", "pointercancel"])
  window.addEventListener(type, delayRedrawWhilePressed);
document.addEventListener("visibilitychange", () => void reconnectIfVisible());
window.addEventListener("online", () => void reconnectIfVisible());
window.addEventListener("resize", () => latestWidgetData && redraw());
setInterval(
  () =>
    connectionState === "open" &&
    latestWidgetData &&
    getUpdateErrorText(latestWidgetData) &&
    widgetActionCallbacks.requestNewValues(),
  errorRefreshIntervalMs,
);
void reconnectIfVisible();
