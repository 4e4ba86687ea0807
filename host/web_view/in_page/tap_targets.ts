import type { PageTools } from "./tools.ts";

/** An element of the page that the user may want to tap: a control, a text or an image. */
export interface TapTarget {
  element: Element;
  left: number;
  top: number;
  right: number;
  bottom: number;
  /** Text of the control. Empty for icons and for everything that is no control. */
  label: string;
  /** Names of the list entries that contain the target, the innermost first. Empty: the target is in no list. */
  listEntryText: string;
  /** Price near a button that buys or sells something. Empty for all other targets. */
  price: string;
  /** Whether another element covers the middle of the target. */
  isCovered: boolean;
}

/** Finds everything that can be tapped in the visible part of the page, and names it. */
export function createTapTargetFinder({ unclobber, closedShadowRoots }: PageTools) {
  const maxRowHeight = 250;
  const controls =
    "a[href], button, input, label, select, summary, textarea, [onclick], [tabindex], [contenteditable], " +
    "[role=button], [role=link], [role=tab], [role=menuitem], [role=option], [role=checkbox], [role=switch]";
  const media = /^(img|picture|canvas|svg|video|iframe|object|embed)$/;
  const editable = "textarea, [contenteditable]:not([contenteditable=false])";
  const buttonInput = /^(submit|button|reset)$/;
  /** Matches a price: a sum of money with at most a few words. A longer sentence with a sum isn't a price. */
  const priceText = /^[^\d$€£]{0,12}[$€£]\s?\d[\d.,]*\D{0,12}$/;
  const buying = /\b(buy|pay|bid|bet|purchase|sell)\b/i;
  const page = unclobber(document);

  /** Cached texts of each element, removed when something in the element changes. */
  let knownTexts = new WeakMap<Node, readonly string[]>();

  let hasComponents = false;

  /**
   * Returns the element's links and texts in reading order. Omits numbers, as they may count up or down while the
   * element stays the same.
   */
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
        // Skips buttons, as their labels don't name the list entry.
        else if (node instanceof Element && node.localName !== "button") texts.push(...textsIn(node));
        if (texts.length > 20) break;
      }
    }
    if (texts.length === 0) add(own.getAttribute("aria-label") ?? own.getAttribute("title"));
    knownTexts.set(element, texts);
    return texts;
  };

  /** Returns the next or previous list entry. Undefined: the element isn't a list entry. */
  const neighbourOf = (element: Element): Element | undefined => {
    const { localName, classList, nextElementSibling, previousElementSibling } = unclobber(element);
    const isEntry = (other: Element | null) => {
      const sibling = other && unclobber(other);
      if (sibling?.localName !== localName) return false;
      return /^(li|tr)$/.test(localName) || (classList.length > 0 && sibling.classList.contains(classList[0]!));
    };
    return [nextElementSibling, previousElementSibling].find(isEntry) ?? undefined;
  };
  /**
   * Returns the first text that distinguishes a list entry from its neighbour. Without a neighbour, returns all texts.
   */
  const ownName = (element: Element, neighbour: Element | undefined) => {
    const texts = textsIn(element);
    if (!neighbour) return texts.join();
    const others = textsIn(neighbour);
    return texts.find((text) => !others.includes(text)) ?? "";
  };

  /** Returns all targets that are at least partly visible. */
  const findTargets = (): TapTarget[] => {
    // Clears the cached texts, as changes inside web components aren't reported.
    if (hasComponents) knownTexts = new WeakMap();
    hasComponents = false;
    const targets: TapTarget[] = [];
    const rowNames = new Map<Element, string>();
    /** Returns the names of all list entries that contain the element. */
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
      const listEntryText = rowsAround(isRow ? element : parentElement);
      const price = buying.test(label) ? priceNear(parentElement) : "";
      targets.push({ element, left, top, right, bottom, label, listEntryText, price, isCovered });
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
          // Skips elements outside the visible area, unless their overflowing content may be visible.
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
          // Treats list entries as targets, as lists often listen for clicks anywhere in an entry.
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
    /** Removes the cached texts of changed elements. Must be called for every change in the page. */
    forgetTexts(changes: readonly MutationRecord[]) {
      if (changes.length > 300) knownTexts = new WeakMap();
      else
        for (const { target } of changes)
          for (let node: Node | null = target; node; node = unclobber(node).parentNode) knownTexts.delete(node);
    },
  };
}
