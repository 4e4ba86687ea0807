import type { InPage } from "../told_by_page.ts";
import type { Tools } from "./tools.ts";

/**
 * Remembers for some seconds what could be pressed where. A player acts on a picture that is a little old: a press only
 * counts if the same thing has lain there since.
 */
export function steady({ tell, listen, onDocument }: Tools): Pick<InPage, "steadySince"> {
  // A frame is judged as a part of the page around it.
  if (window !== top) return { steadySince: () => ({ since: 0, rolls: false }) };

  interface Look {
    at: number;
    view: { x: number; y: number; scale: number };
    things: { left: number; top: number; right: number; bottom: number; is: string }[];
    /** All of it in one text. */
    whole: string;
  }
  const keptMs = 5000;
  const restMs = 50;
  const mostRestMs = 250;
  const rollingMs = 100;
  const drawMs = 80;
  const mostThings = 400;
  /** What belongs together, such as a row of a list, is hardly ever higher. */
  const highestRow = 200;
  const pressable =
    "a[href], button, input, label, select, summary, textarea, [onclick], [tabindex], " +
    "[role=button], [role=link], [role=tab], [role=menuitem], [role=option], [role=checkbox], [role=switch]";

  let looks: Look[] = [];
  let paintedAt: number | undefined;

  /** Its first letters. Without figures: they count down, and the thing stays what it is. */
  const textOf = (element: Element) => {
    const words = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    let text = "";
    while (text.length < 120 && words.nextNode()) {
      text += (words.currentNode as Text).data.slice(0, 200).replace(/[\d\s.,:]+/g, " ");
    }
    return text.slice(0, 120);
  };
  const nameOf = (element: Element) => {
    if (element instanceof HTMLInputElement) return /^(submit|button|reset)$/.test(element.type) ? element.value : "";
    const said = element.getAttribute("aria-label") ?? element.getAttribute("title");
    const seen = element.querySelector("img")?.src ?? element.getAttribute("href");
    return textOf(element).trim() || said || seen || "";
  };

  let isDirty = false;
  /** When anything last did: it is looked at a little later. */
  let changedAt = Date.now();
  const change = () => {
    isDirty = true;
    changedAt = Date.now();
  };

  const see = (): Look => {
    const { offsetLeft: x, offsetTop: y, scale } = window.visualViewport!;
    const things: Look["things"] = [];
    const rows = new Map<Element, string>();
    const rowOf = (element: Element) => {
      let row = element;
      for (let up = element.parentElement, steps = 0; up && steps < 8; up = up.parentElement, steps++) {
        if (up === document.body || up.clientHeight > highestRow) break;
        row = up;
      }
      const text = rows.get(row) ?? textOf(row);
      rows.set(row, text);
      return text;
    };
    const add = (element: Element, { left, top, right, bottom }: DOMRect) => {
      const middle = [
        (Math.max(left, 0) + Math.min(right, innerWidth)) / 2,
        (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2,
      ] as const;
      const hit = document.elementFromPoint(...middle);
      // Something else lies over it.
      if (hit && !element.contains(hit) && !hit.contains(element)) return;
      things.push({ left, top, right, bottom, is: `${element.localName} ${nameOf(element)} in ${rowOf(element)}` });
    };
    const gather = (parent: Element) => {
      let left: Element | undefined;
      for (const element of parent.children) {
        if (things.length === mostThings) return;
        const box = element.getBoundingClientRect();
        const isEmpty = box.width < 1 || box.height < 1;
        const isOff = box.bottom < 0 || box.right < 0 || box.top > innerHeight || box.left > innerWidth;
        // Long lists are mostly out of sight. What hangs out of such a part may still be seen.
        const isLikeLast = left?.className === element.className && left?.localName === element.localName;
        if (isOff && !isEmpty && (isLikeLast || element.scrollHeight <= element.clientHeight)) {
          left = element;
          continue;
        }
        if (!isOff && !isEmpty && element.matches(pressable)) add(element, box);
        gather(element);
      }
    };
    if (document.body) gather(document.body);
    const whole = JSON.stringify([x, y, scale, things]);
    return { at: isDirty ? changedAt : Date.now(), view: { x, y, scale }, things, whole };
  };

  let tookMs = 0;
  const look = () => {
    const started = performance.now();
    const seen = see();
    tookMs = performance.now() - started;
    isDirty = false;
    if (seen.whole === looks.at(-1)?.whole) return;
    // The newest of the old ones still tells what was there at the time.
    const old = looks.findLastIndex(({ at }) => at < seen.at - keptMs);
    looks = [...looks.slice(Math.max(old, 0)), seen];
  };
  let isDue = false;
  const plan = () => {
    if (isDue || paintedAt === undefined) return;
    isDue = true;
    // After the page has drawn itself nothing needs to be measured anew.
    requestAnimationFrame(() =>
      setTimeout(() => {
        look();
        setTimeout(
          () => {
            isDue = false;
            if (isDirty) plan();
          },
          Math.max(restMs, Math.min(tookMs * 10, mostRestMs)),
        );
      }, 0),
    );
  };

  const lookSoon = () => {
    change();
    plan();
  };

  let scrolledAt = Number.NEGATIVE_INFINITY;
  listen("scroll", () => {
    scrolledAt = performance.now();
    change();
  });
  listen("scrollend", () => {
    scrolledAt = Number.NEGATIVE_INFINITY;
    lookSoon();
  });
  for (const event of ["load", "resize", "transitionend", "animationend", "visibilitychange"] as const) {
    listen(event, lookSoon);
  }
  for (const event of ["resize", "scroll"]) window.visualViewport?.addEventListener(event, lookSoon);
  const changes = new MutationObserver(lookSoon);
  const attributeFilter = ["class", "style", "hidden", "open", "href", "src", "value"];
  onDocument(() => {
    changes.observe(document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
      attributeFilter,
    });
    lookSoon();
  });
  const painted = (at: number) => {
    if (paintedAt !== undefined) return;
    paintedAt = at;
    look();
    // Pictures of it were made a little before it came to the screen.
    looks[0]!.at = at - drawMs;
    tell({ is: "painted", at });
  };
  new PerformanceObserver((seen) => {
    const [first] = seen.getEntries();
    if (first) painted(Date.now() - performance.now() + first.startTime);
  }).observe({ type: "paint", buffered: true });
  // An empty page never says that it is there.
  const emptyMs = 400;
  const mayBeEmpty = () =>
    setTimeout(() => {
      if (document.readyState === "complete" && document.visibilityState === "visible") painted(Date.now());
    }, emptyMs);
  listen("load", mayBeEmpty);
  listen("visibilitychange", mayBeEmpty);

  const thingAt = ({ view, things }: Look, x: number, y: number) => {
    const [left, top] = [x / view.scale + view.x, y / view.scale + view.y];
    const size = (one: Look["things"][number]) => (one.right - one.left) * (one.bottom - one.top);
    return things
      .filter((one) => left >= one.left && left <= one.right && top >= one.top && top <= one.bottom)
      .reduce<Look["things"][number] | undefined>(
        (best, one) => (best && size(best) <= size(one) ? best : one),
        undefined,
      )?.is;
  };

  /** What the presses that come next are meant for. In the moment until then the page may still put something else there. */
  let meant: { x: number; y: number; is: string | undefined }[] = [];
  interface Press {
    pointer: number;
    control: Element | null;
    /** When the finger came down, and when it left. */
    names: string[];
    isSpoiled: boolean;
  }
  /** The newest first: a quick finger may be down again before its last click comes. */
  let presses: Press[] = [];
  const controlOf = ({ target }: Event) => (target instanceof Element ? target.closest(pressable) : null);
  const nameIn = (control: Element | null) => (control ? `${nameOf(control)} ${control.getAttribute("href")}` : "");
  const stop = (event: Event) => {
    event.stopImmediatePropagation();
    if (event.cancelable && !/^(pointer|touchstart)/.test(event.type)) event.preventDefault();
  };
  listen("pointerdown", (event) => {
    if (!event.isTrusted) return;
    const { offsetLeft, offsetTop, scale } = window.visualViewport!;
    const wish = meant.find(
      ({ x, y }) => Math.hypot(x / scale + offsetLeft - event.clientX, y / scale + offsetTop - event.clientY) < 2,
    );
    meant = meant.filter((one) => one !== wish);
    if (wish) look();
    const isSpoiled = wish !== undefined && thingAt(looks.at(-1)!, wish.x, wish.y) !== wish.is;
    const control = controlOf(event);
    presses = [{ pointer: event.pointerId, control, names: [nameIn(control)], isSpoiled }, ...presses.slice(0, 4)];
    if (!isSpoiled) return;
    tell({ is: "missed" });
    stop(event);
  });
  listen("pointerup", ({ pointerId }) => {
    const press = presses.find(({ pointer }) => pointer === pointerId);
    // What the page wrote there as an answer to the finger makes no other thing of it, nor that it is taken back.
    press?.names.push(nameIn(press.control));
  });
  for (const type of ["touchstart", "pointerup", "touchend", "mousedown", "mouseup"] as const) {
    listen(type, (event) => {
      if (event.isTrusted && presses[0]?.isSpoiled) stop(event);
    });
  }
  /** What lay there before the page heard of the click and what leads to it. */
  let clicked: { control: Element | null; name: string } | undefined;
  listen("mousedown", (event) => {
    const control = controlOf(event);
    clicked = { control, name: nameIn(control) };
  });
  listen("click", (event) => {
    const press = presses.find(({ pointer }) => pointer === (event as PointerEvent).pointerId);
    if (!event.isTrusted || !press) return;
    presses = presses.filter((one) => one !== press);
    // A finger's click goes to whatever lies there by then. The page may have drawn the same thing anew.
    const control = controlOf(event);
    const hasMoved = control !== press.control && press.control?.isConnected !== false;
    const isByMouse = (event as PointerEvent).pointerType === "mouse";
    const name = clicked?.control === control ? clicked.name : nameIn(control);
    if (press.isSpoiled || (control && (hasMoved || (!isByMouse && !press.names.includes(name))))) stop(event);
  });

  return {
    steadySince(x, y) {
      const rolls = performance.now() - scrolledAt < rollingMs;
      if (paintedAt === undefined) return { since: Date.now(), rolls };
      const hadNews = isDirty;
      const before = looks.at(-1);
      look();
      // What moves though nothing has changed, such as a ticker, does so all the time.
      if (!hadNews && looks.at(-1) !== before) return { since: paintedAt, rolls };
      const now = thingAt(looks.at(-1)!, x, y);
      meant = [...meant.slice(-4), { x, y, is: now }];
      const last = looks.findLastIndex((one) => thingAt(one, x, y) !== now);
      return { since: looks[last + 1]!.at, rolls };
    },
  };
}
