// A widget: a small page of its own that draws what the host keeps for it. It can't do anything else there, and it takes
// the app from no device.
import "@fontsource-variable/sofia-sans/wght.css";
import { type WidgetNews, type WidgetWord, widgetBeatMs } from "./platform/home_widgets.ts";
import { askForToken } from "./way_in.ts";
import { draw, type Part } from "./widgets/home_screen/drawing.ts";
import { mainWidget } from "./widgets/home_screen/main_widget.ts";
import { rankedWarWidget } from "./widgets/home_screen/ranked_war_widget.ts";

const silenceMs = widgetBeatMs * 2.5;
const retryMs = 3000;
/** Whoever looks at what the game has against it sees that go once the game is back. */
const askAgainMs = 30_000;
const saidMs = 4000;
const longestPressMs = 1000;
const mostUnopened = 2;

const away = "Your computer can't be reached.";
/** Safari shows the page of a host that it doesn't trust, but opens no line to it. */
const barred = "This browser gets no news from your computer. It may have to learn to trust it first.";
/** In a lower window the short layout has room. */
const tallFrom = 240;

const isWar = location.pathname === "/widgets/war";
const widget = isWar ? "HomeWidgetRankedWar" : "HomeWidgetZendraKuvo";
const card = document.querySelector("main")!;

let socket: WebSocket | undefined;
let attempt = 0;
/** Lines in a row that didn't open, though the host had answered. */
let unopened = 0;
let news: WidgetNews | undefined;
let state: "connecting" | "open" | "lost" | "refused" = "connecting";
let said = "";
let silence: ReturnType<typeof setTimeout> | undefined;
let saying: ReturnType<typeof setTimeout> | undefined;
/**
 * A removed widget comes back only when the player opens it, not when the browser brings its old pages back. The host may
 * end before it hears of that: the next one is told, too.
 */
let opened = performance
  .getEntriesByType("navigation")
  .some((entry) => (entry as PerformanceNavigationTiming).type === "navigate");

const isInstalled = matchMedia("(display-mode: standalone)").matches;

function tell(word: WidgetWord) {
  if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(word));
}

function become(next: typeof state) {
  state = next;
  show();
}

async function connect() {
  leave();
  if (document.hidden) return;
  const mine = attempt;
  const token = await askForToken().catch(() => undefined);
  if (mine !== attempt) return;
  if (token === undefined) return lost();
  if (token === null) return become("refused");
  silence = setTimeout(lost, silenceMs);
  const line = new WebSocket(`${location.origin.replace("http", "ws")}/widgets`, [token]);
  socket = line;
  unopened++;
  line.onopen = () => {
    unopened = 0;
    tell({ widget, opened, isInstalled });
  };
  line.onmessage = ({ data }) => {
    clearTimeout(silence);
    silence = setTimeout(lost, silenceMs);
    const told = JSON.parse(data) as WidgetNews | null;
    if (!told) return;
    // The app was updated while the widget stayed open: what it says now this page may not understand.
    if (news && news.buildNumber !== told.buildNumber) return location.reload();
    news = told;
    if (told.isPlaced) opened = false;
    become("open");
  };
  line.onclose = () => line === socket && lost();
}

function leave() {
  attempt++;
  clearTimeout(silence);
  const line = socket;
  socket = undefined;
  line?.close();
}

function lost() {
  leave();
  become("lost");
  silence = setTimeout(connect, retryMs);
}

function placeAgain() {
  opened = true;
  if (socket?.readyState === WebSocket.OPEN) tell({ widget, opened });
  else void connect();
}

const deeds = {
  reload() {
    if (state === "open") tell({ link: "kuvoWidget://reload_clicked" });
    else void connect();
  },
  say(text: string) {
    const end = () => {
      said = "";
      show();
    };
    said = text;
    clearTimeout(saying);
    saying = setTimeout(end, saidMs);
    show();
  },
};

function note(text: string, button?: string, onTap?: () => void): HTMLElement {
  const key = button && draw("button", { class: "k-tap key" }, button);
  if (key && onTap) key.onclick = onTap;
  return draw("div", { class: "note" }, draw("p", {}, text), key);
}

/** An app on an iPhone's home screen has no address bar, and knows nothing of what its browser was let in to. */
let wayIn: HTMLElement | undefined;
function askForWayIn(): HTMLElement {
  const field = draw("input", {
    "aria-label": "Address",
    placeholder: "Address",
    autocomplete: "off",
    autocapitalize: "none",
    autocorrect: "off",
  }) as HTMLInputElement;
  const enter = async () => {
    const asked = await askForToken(field.value).catch(() => undefined);
    if (!asked) return deeds.say(asked === null ? "This address lets nobody in, or no longer." : "Try again later.");
    opened = true;
    become("connecting");
    await connect();
  };
  const box = note(
    "This browser isn't let in yet. In the app's settings, “Home screen widget” has an address for it.",
    "Let me in",
    () => void enter(),
  );
  box.querySelector("button")!.before(field);
  return box;
}

/** What the host was told in place of the figures; empty: it has them. */
function troubleIn({ values }: WidgetNews): string {
  if (isWar) return String(values.rw_error ?? "");
  return values.error_layout_visibility === true ? String(values.error_message ?? "") : "";
}

function content(): Part[] {
  if (state === "refused") {
    wayIn ??= askForWayIn();
    return [wayIn];
  }
  if (!news && unopened >= mostUnopened) return [note(barred, "Show how", () => location.assign("/trust"))];
  if (!news) return [note(state === "lost" ? away : "")];
  const { values, isPlaced } = news;
  if (!isPlaced) return [note("You have removed this widget.", "Place it again", placeAgain)];
  const hasFigures = isWar ? values.rw_widget_visibility !== undefined : values.status !== undefined;
  const error = state === "lost" ? away : troubleIn(news);
  if (!hasFigures || values.player === 0)
    return [error ? note(error, "Refresh", deeds.reload) : note("Asking the game...")];
  const isShort = location.pathname === "/widgets/short" || innerHeight < tallFrom;
  const figures = isWar ? rankedWarWidget(news) : mainWidget(news, isShort, deeds);
  if (!error) return figures;
  return [draw("p", { class: "error", role: "status" }, error), draw("div", { class: "old" }, ...figures)];
}

/** A mouse clicks only what it still finds where it was pressed, so nothing is drawn anew until then. */
let pressed: ReturnType<typeof setTimeout> | undefined;
let isDue = false;
function press(event: Event) {
  const release = () => {
    pressed = undefined;
    if (isDue) show();
  };
  clearTimeout(pressed);
  // The click itself comes first. After a press for the browser's own menu no end may be told.
  pressed = setTimeout(release, event.type === "pointerdown" ? longestPressMs : 0);
}

/** By this the keyboard finds its place again: words change with the figures, and what they are for stays. */
const deedOf = (one: Element) =>
  one.getAttribute("href") ?? one.getAttribute("aria-label")?.split(/[,:]/)[0] ?? one.textContent;

function show() {
  isDue = pressed !== undefined;
  if (isDue) return;
  // Until then the page looks as the host has sent it.
  if (news) document.documentElement.classList.toggle("dark", news.values.darkMode === true);
  const at = document.activeElement;
  const deed = at !== null && card.contains(at) ? deedOf(at) : null;
  card.replaceChildren(
    ...content().filter((part) => part !== false && part !== undefined),
    ...(said ? [draw("p", { class: "said", role: "status" }, said)] : []),
  );
  if (deed === null) return;
  const again = [...card.querySelectorAll<HTMLElement>("a, button, input")].find((one) => deedOf(one) === deed);
  // The player may have scrolled on since they tapped there.
  again?.focus({ preventScroll: true });
}

for (const type of ["pointerdown", "pointerup", "pointercancel"]) window.addEventListener(type, press);
document.addEventListener("visibilitychange", () => void connect());
window.addEventListener("online", () => void connect());
window.addEventListener("resize", () => news && show());
setInterval(() => state === "open" && news && troubleIn(news) && deeds.reload(), askAgainMs);
void connect();
