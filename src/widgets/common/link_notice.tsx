import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { find } from "../../config/registry.ts";
import type { PageLink } from "../../platform/page_link.ts";
import { loadAnew } from "../../services/load_anew.ts";
import { layoutPart } from "../../utils/layout_parts.ts";
import { isTextField } from "../../utils/text_field.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { asTyped } from "./as_typed.ts";
import { useOnClock } from "./use_now.ts";

declare module "../../config/registry.ts" {
  interface Known {
    PageLink: PageLink;
  }
}

const never = () => () => undefined;

/** The line to the host is broken. */
export function useHostIsLost(): boolean {
  const state = find("PageLink")?.state;
  return useSyncExternalStore(state ? (tell) => state.listen(tell) : never, () => state?.value === "lost");
}

/** Says what keeps the page from working; nothing while all is well. */
export function LinkNotice({ link }: { link: PageLink }) {
  const state = useSyncExternalStore(
    (tell) => link.state.listen(tell),
    () => link.state.value,
  );
  if (state === "connecting") return null;
  if (state === "open") return <Stall link={link} />;
  if (state === "restarted") return <Restarted />;
  if (state === "overtaken") return <Overtaken />;
  if (state === "lost") {
    return (
      <div className="k-lost" role="status">
        Connecting to your computer again...
      </div>
    );
  }
  return (
    <Cover>
      {(state === "elsewhere" || state === "taking") && (
        <>
          <h1>In use elsewhere</h1>
          <p>Zendra Kuvo is open in another window or on another device.</p>
          <button type="button" disabled={state === "taking"} onClick={() => link.takeOver()}>
            {state === "taking" ? "Connecting to your computer..." : "Use it here"}
          </button>
        </>
      )}
      {state === "refused" && <Refused link={link} />}
      {state === "barred" && <Barred />}
    </Cover>
  );
}

/** Until it is sure that the line is dead, a tap that does nothing needs its sign, too. */
function Stall({ link }: { link: PageLink }) {
  const stalls = useSyncExternalStore(
    (tell) => link.stalls.listen(tell),
    () => link.stalls.value,
  );
  return (
    stalls && (
      <div className="k-lost" role="status">
        Waiting for your computer...
      </div>
    )
  );
}

const faults = {
  refused: "This lets nobody in: it isn't whole, was used already, or is older than ten minutes.",
  away: "Your computer doesn't answer. Try again in a moment.",
};

/** An app on a phone's home screen is a browser of its own, and has nowhere else to enter an address. */
function Refused({ link }: { link: PageLink }) {
  const [way, setWay] = useState("");
  const [state, setState] = useState<keyof typeof faults | "asking" | null>(null);
  const enter = async () => {
    setState("asking");
    const isIn = await link.letIn(way).catch(() => null);
    if (!isIn) setState(isIn === null ? "away" : "refused");
  };
  return (
    <>
      <h1>This browser isn't let in</h1>
      <p>
        It needs an address that works once, within ten minutes; afterwards this browser is known. Where the app is open
        already, its settings have one under "Let another browser in". Or run <code>npm start</code> on your computer,
        also if the app runs, and open what it prints, or scan its QR code with your phone.
      </p>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          unawaited(enter(), "way in");
        }}
      >
        <input
          aria-label="Address or code"
          placeholder="Address or code"
          autoComplete="off"
          {...asTyped}
          value={way}
          onChange={({ target }) => setWay(target.value)}
        />
        {state && state !== "asking" && <p role="alert">{faults[state]}</p>}
        <button type="submit" disabled={state === "asking" || way.trim() === ""}>
          {state === "asking" ? "Asking your computer..." : "Let me in"}
        </button>
      </form>
    </>
  );
}

/** Lies over all. A dialog that is open below would take the focus back. */
function Cover({ children }: { children: ReactNode }) {
  const cover = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = cover;
    current?.addEventListener("focusin", (event) => event.stopPropagation());
    current?.querySelector<HTMLElement>("textarea, button")?.focus();
  }, []);
  return (
    <div ref={cover} className="k-cover" {...layoutPart("movingItem")} role="alertdialog" aria-label="Zendra Kuvo">
      <div>{children}</div>
    </div>
  );
}

const fields = ":is(input, textarea, [contenteditable=true]):not([aria-hidden])";

/**
 * The player can write into it, also while another page or the browser lies over it. What is chosen from a list stands in
 * a hidden field.
 */
const isOpen = (field: HTMLInputElement) =>
  isTextField(field) &&
  !field.readOnly &&
  !field.disabled &&
  field.dataset.unsent !== "false" &&
  getComputedStyle(field).visibility !== "hidden";

/**
 * Fields with a text that the player hasn't sent off yet. They stand in dialogs and forms: all others store what they hold
 * at once. Where it is otherwise, the field says so by `data-unsent`.
 */
const unsentFields = () =>
  [...document.querySelectorAll<HTMLInputElement>(`:is([role=dialog], form) :is(${fields}), [data-unsent]`)].filter(
    (field) => isOpen(field) && field.value.trim() !== "",
  );

/** Where the player has such a text. */
function whereUnsent(): "in sight" | "out of sight" | null {
  const all = unsentFields();
  if (all.length === 0) return null;
  return all.some((field) => field.checkVisibility()) ? "in sight" : "out of sight";
}

/** What the player was writing in the game's page, which ended with its host: the field that takes their keys has it. */
const lostDrafts = () =>
  [...document.querySelectorAll<HTMLTextAreaElement>("textarea[data-draft]")]
    .map(({ value }) => value)
    .filter((text) => text.trim() !== "");

/** The page belongs to a host that is gone, and has to load anew. What the player is writing would be lost with it. */
function Restarted() {
  const [drafts] = useState(lostDrafts);
  const unsent = useOnClock(whereUnsent);
  useEffect(() => {
    if (!unsent && drafts.length === 0) loadAnew();
  }, [unsent, drafts]);
  if (!unsent && drafts.length > 0) {
    return (
      <TakeAlong title="The game's page has closed" texts={drafts}>
        The app was started anew on your computer, and has to load anew here. Copy what you were writing:
      </TakeAlong>
    );
  }
  if (unsent === "out of sight") {
    return (
      // Away from both places of the bar, whose buttons lead to that page.
      <div className="k-lost k-fault" role="status" style={{ top: "auto", bottom: 72 }}>
        The app has to load anew. What you wrote on another page isn't stored yet.
        <button type="button" onClick={loadAnew}>
          Load anew all the same
        </button>
      </div>
    );
  }
  // One line: the field that is still to be filled in may stand right below.
  return (
    unsent && (
      <div className="k-lost" role="status">
        This page loads anew when you are done writing
      </div>
    )
  );
}

/** Here nothing can be stored any more, whatever a dialog's buttons promise: the player takes the texts along. */
function Overtaken() {
  // A key or password is entered again sooner than it is shown to everybody around.
  const [texts] = useState(() => [
    ...new Set(
      unsentFields()
        .filter(({ type }) => type !== "password")
        .map(({ value }) => value),
    ),
  ]);
  useEffect(() => {
    if (texts.length === 0) loadAnew();
  }, [texts]);
  return (
    texts.length > 0 && (
      <TakeAlong title="Not stored yet" texts={texts}>
        The app was in use elsewhere meanwhile, and has to load anew here. Copy what you were writing:
      </TakeAlong>
    )
  );
}

function TakeAlong({ title, texts, children }: { title: string; texts: string[]; children: ReactNode }) {
  return (
    <Cover>
      <h1>{title}</h1>
      <p>{children}</p>
      {texts.map((text) => (
        <textarea key={text} readOnly rows={4} value={text} />
      ))}
      <button type="button" onClick={loadAnew}>
        Load the app anew
      </button>
    </Cover>
  );
}

/** Some browsers accept a certificate that they don't know for pages, but never for sockets. */
function Barred() {
  const isSecure = location.protocol === "https:";
  return (
    <>
      <h1>No lasting connection</h1>
      <p>
        {isSecure
          ? "Your computer answers, but this browser accepts its certificate for pages only, or a proxy stands between them."
          : "Your computer answers, but a proxy or an extension of this browser lets no WebSocket through to it."}
      </p>
      <p>The app opens by itself as soon as it gets through.</p>
      {isSecure && (
        <button type="button" onClick={() => location.assign("/trust")}>
          Make this device trust your computer
        </button>
      )}
    </>
  );
}
