import type { PageTools } from "./tools.ts";

/** Something on the page that a tap can mean: a control, a text or an image. */
export interface TapTarget {
  element: Element;
  left: number;
  top: number;
  right: number;
  bottom: number;
  /** What a control says. Empty for all else, and for icons. */
  label: string;
  /** The names of the list entries around the target, from the inside out. Empty: it is in no list. */
  row: string;
  /** What a button costs that buys something. */
  price: string;
  /** Whether something else lies over the middle of the target. */
  isCovered: boolean;
}

/** Finds and names all that can be tapped in the visible part of the page. */
export function tapTargets({ unclobber, closedShadowRoots }: PageTools) {
  const maxRowHeight = 250;
  const controls =
    "a[href], button, input, label, select, summary, textarea, [onclick], [tabindex], [contenteditable], " +
    "[role=button], [role=link], [role=tab], [role=menuitem], [role=option], [role=checkbox], [role=switch]";
  const media = /^(img|picture|canvas|svg|video|iframe|object|embed)$/;
  const editable = "textarea, [contenteditable]:not([contenteditable=false])";
  const buttonInput = /^(submit|button|reset)$/;
  /** A sum of money with a word or two, as prices have them. A sentence with a sum reports what has happened. */
  const priceText = /^[^\d$€£]{0,12}[$€£]\s?\d[\d.,]*\D{0,12}$/;
  const buying = /\b(buy|pay|bid|bet|purchase|sell)\b/i;
  const page = unclobber(document);

  /** The texts in each element, until something in it changes. */
  let knownTexts = new WeakMap<Node, readonly string[]>();

  let hasComponents = false;

  /** Returns links and texts in reading order, without figures: those count up or down while the target stays the same. */
  const textsIn = (element: Element): readonly string[] => {
    const known = knownTexts.get(element);
    if (known) return known;
    const own = unclobber(element);
    const texts: string[] = [];
    const add = (text: string | null) => {
      const sum =
        text && priceText.test(text)
          ? text.trim()
          : text
              ?.slice(0, 200)
              .replace(/[^\p{L}]+/gu, " ")
              .trim();
      if (sum) texts.push(sum);
    };
    if (element instanceof HTMLAnchorElement) texts.push(`to ${element.getAttribute("href")}`);
    else if (element instanceof HTMLImageElement) add(element.alt);
    else if (element instanceof HTMLInputElement && buttonInput.test(element.type)) add(element.value);
    if (!own.matches(editable)) {
      for (const node of own.childNodes) {
        if (node instanceof Text) add(node.data);
        // What a button in a row says is no name of the row.
        else if (node instanceof Element && node.localName !== "button") texts.push(...textsIn(node));
        if (texts.length > 20) break;
      }
    }
    if (texts.length === 0) add(own.getAttribute("aria-label") ?? own.getAttribute("title"));
    knownTexts.set(element, texts);
    return texts;
  };

  /** Returns the next or previous entry if the element is one of a list. */
  const neighbourOf = (element: Element): Element | undefined => {
    const { localName, classList, nextElementSibling, previousElementSibling } = unclobber(element);
    const isEntry = (other: Element | null) => {
      const sibling = other && unclobber(other);
      if (sibling?.localName !== localName) return false;
      return /^(li|tr)$/.test(localName) || (classList.length > 0 && sibling.classList.contains(classList[0]!));
    };
    return [nextElementSibling, previousElementSibling].find(isEntry) ?? undefined;
  };
  /** Returns the first text that tells an entry of a list from its neighbour, and all texts of anything else. */
  const ownName = (element: Element, neighbour: Element | undefined) => {
    const texts = textsIn(element);
    if (!neighbour) return texts.join();
    const others = textsIn(neighbour);
    return texts.find((text) => !others.includes(text)) ?? "";
  };

  /** Returns all targets that are at least partly visible. */
  const findTargets = (): TapTarget[] => {
    // Nobody reports changes inside components.
    if (hasComponents) knownTexts = new WeakMap();
    hasComponents = false;
    const targets: TapTarget[] = [];
    const rowNames = new Map<Element, string>();
    /** Names the entries of all lists around something. */
    const rowsAround = (element: Element | null): string => {
      if (!element || element === page.body || unclobber(element).clientHeight > maxRowHeight) return "";
      const known = rowNames.get(element);
      if (known !== undefined) return known;
      const neighbour = neighbourOf(element);
      const outer = rowsAround(unclobber(element).parentElement);
      const name = [neighbour ? ownName(element, neighbour) : "", outer].filter(Boolean).join(" in ");
      rowNames.set(element, name);
      return name;
    };
    const priceNear = (element: Element | null): string => {
      if (!element || unclobber(element).clientHeight > maxRowHeight) return "";
      const prices = textsIn(element).filter((text) => priceText.test(text));
      return prices.join() || priceNear(unclobber(element).parentElement);
    };
    const add = (element: Element, { left, top, right, bottom }: DOMRect, isControl: boolean, isRow: boolean) => {
      const own = unclobber(element);
      const { parentElement } = own;
      const label = isControl ? ownName(element, neighbourOf(element)) : "";
      const root = own.getRootNode() as Document | ShadowRoot;
      const hit = unclobber(root).elementFromPoint(
        (Math.max(left, 0) + Math.min(right, innerWidth)) / 2,
        (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2,
      );
      const isCovered = hit !== null && !own.contains(hit) && !unclobber(hit).contains(element);
      const row = rowsAround(isRow ? element : parentElement);
      const price = buying.test(label) ? priceNear(parentElement) : "";
      targets.push({ element, left, top, right, bottom, label, row, price, isCovered });
    };
    const hasText = (element: Element) => {
      for (const node of unclobber(element).childNodes) if (node instanceof Text && /\S/.test(node.data)) return true;
      return false;
    };
    const gather = (parent: Element | ShadowRoot, isInControl: boolean) => {
      let lastHidden: Element | undefined;
      for (const element of unclobber(parent).children) {
        const own = unclobber(element);
        const box = own.getBoundingClientRect();
        const isEmpty = box.width < 1 || box.height < 1;
        const isOff = box.bottom < 0 || box.right < 0 || box.top > innerHeight || box.left > innerWidth;
        if (isOff && !isEmpty) {
          // Long lists are mostly out of sight. What overflows such a part may still be visible.
          const isLikeLast = lastHidden?.className === own.className && lastHidden?.localName === own.localName;
          const overflows = () => own.scrollHeight > own.clientHeight || own.scrollWidth > own.clientWidth;
          if (isLikeLast || !overflows()) {
            lastHidden = own;
            continue;
          }
        }
        let isControl = false;
        if (!isOff && !isEmpty) {
          isControl =
            own.matches(controls) ||
            (!isInControl && box.height <= maxRowHeight && getComputedStyle(element).cursor === "pointer");
          // Lists often listen for clicks anywhere in an entry.
          const isRow = !isControl && !isInControl && box.height <= maxRowHeight && neighbourOf(element) !== undefined;
          if (isControl || isRow || (!isInControl && (media.test(own.localName) || hasText(element))))
            add(element, box, isControl, isRow);
        }
        if (own.localName === "svg") continue;
        gather(element, isInControl || isControl);
        const part = own.shadowRoot ?? closedShadowRoots.get(element);
        if (!part) continue;
        hasComponents = true;
        gather(part, isInControl || isControl);
      }
    };
    if (page.body) gather(page.body, false);
    return targets;
  };

  return {
    findTargets,
    /** Must hear of each change in the page: else names are out of date. */
    forgetTexts(changes: readonly MutationRecord[]) {
      if (changes.length > 300) knownTexts = new WeakMap();
      else
        for (const { target } of changes)
          for (let node: Node | null = target; node; node = unclobber(node).parentNode) knownTexts.delete(node);
    },
  };
}
