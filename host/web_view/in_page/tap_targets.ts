import type { HostPageScriptHelpers } from "./tools.ts";

/** An element of the page that the user may want to tap: a control, a text or an image. */
export interface VisibleTapTarget {
  element: Element;
  left: number;
  top: number;
  right: number;
  bottom: number;
  /** Text of the control. Empty for icons and for targets that aren't controls. */
  label: string;
  /**
   * Texts that distinguish the target's list entry from its neighbours, e.g. a player's name. For nested lists, the
   * innermost entry comes first. Empty: the target is in no list.
   */
  distinctiveListEntryText: string;
  /** Price near a button that buys or sells something. Empty for all other targets. */
  price: string;
  /** Whether another element covers the middle of the target. */
  isCovered: boolean;
}

/** Creates functions that find all tappable elements in the visible part of the page, with their labels. */
export function createVisibleTapTargetsScanner({ unclobber, closedShadowRoots }: HostPageScriptHelpers) {
  /** Maximum height of a control or list entry in pixels. */
  const maxListEntryHeight = 250;
  const controlSelector =
    "a[href], button, input, label, select, summary, textarea, [onclick], [tabindex], [contenteditable], " +
    "[role=button], [role=link], [role=tab], [role=menuitem], [role=option], [role=checkbox], [role=switch]";
  const mediaTagPattern = /^(img|picture|canvas|svg|video|iframe|object|embed)$/;
  const editableSelector = "textarea, [contenteditable]:not([contenteditable=false])";
  const buttonTypePattern = /^(submit|button|reset)$/;
  /** Matches a price: a sum of money with at most a few words. A longer sentence with a sum isn't a price. */
  const pricePattern = /^[^\d$€£]{0,12}[$€£]\s?\d[\d.,]*\D{0,12}$/;
  const tradeLabelPattern = /\b(buy|pay|bid|bet|purchase|sell)\b/i;
  const page = unclobber(document);

  /** Texts of each element, cached until something in the element changes. */
  let cachedTexts = new WeakMap<Node, readonly string[]>();

  /**
   * Returns the element's links and texts in reading order. Omits numbers, as they may count up or down while the
   * element stays the same.
   */
  const getTexts = (element: Element): readonly string[] => {
    const cached = cachedTexts.get(element);
    if (cached) return cached;
    const unclobbered = unclobber(element);
    const texts: string[] = [];
    const addText = (text: string | null) => {
      const normalizedText =
        text && pricePattern.test(text)
          ? text.trim()
          : text
              ?.slice(0, 200)
              .replace(/[^\p{L}]+/gu, " ")
              .trim();
      if (normalizedText) texts.push(normalizedText);
    };
    if (element instanceof HTMLAnchorElement) texts.push(`to ${element.getAttribute("href")}`);
    else if (element instanceof HTMLImageElement) addText(element.alt);
    else if (element instanceof HTMLInputElement && buttonTypePattern.test(element.type)) addText(element.value);
    if (!unclobbered.matches(editableSelector)) {
      for (const node of unclobbered.childNodes) {
        if (node instanceof Text) addText(node.data);
        // Skips buttons, as their labels don't name the list entry.
        else if (node instanceof Element && node.localName !== "button") texts.push(...getTexts(node));
        if (texts.length > 20) break;
      }
    }
    if (texts.length === 0) addText(unclobbered.getAttribute("aria-label") ?? unclobbered.getAttribute("title"));
    cachedTexts.set(element, texts);
    return texts;
  };

  /** Returns the next or previous list entry. Undefined: the element isn't a list entry. */
  const findNeighbourEntry = (element: Element): Element | undefined => {
    const { localName, classList, nextElementSibling, previousElementSibling } = unclobber(element);
    const isEntry = (other: Element | null) => {
      const sibling = other && unclobber(other);
      if (sibling?.localName !== localName) return false;
      return /^(li|tr)$/.test(localName) || (classList.length > 0 && sibling.classList.contains(classList[0]!));
    };
    return [nextElementSibling, previousElementSibling].find(isEntry) ?? undefined;
  };
  /** Texts that two neighbouring list entries have had at the same time, such as a player's status. */
  const repeatedTexts = new Set<string>();
  /**
   * Returns the first text that distinguishes a list entry from its neighbour, e.g. a player's name. Without a
   * neighbour, returns all texts.
   */
  const getDistinctiveText = (element: Element, neighbour: Element | undefined) => {
    const texts = getTexts(element);
    if (!neighbour) return texts.join();
    const neighbourTexts = getTexts(neighbour);
    for (const text of texts) if (neighbourTexts.includes(text)) repeatedTexts.add(text);
    const distinctiveTexts = texts.filter((text) => !neighbourTexts.includes(text));
    // Prefers texts that never repeat. Where "Okay" precedes the name, it would otherwise stand for one player now, and
    // for another one after the list has changed.
    return distinctiveTexts.find((text) => !repeatedTexts.has(text)) ?? distinctiveTexts[0] ?? "";
  };

  /**
   * Returns all targets that are at least partly visible. Calls `onShadowRoot` with each web component's contents,
   * which observers of the document don't cover.
   */
  const findTargets = (onShadowRoot: (root: ShadowRoot) => void): VisibleTapTarget[] => {
    const targets: VisibleTapTarget[] = [];
    const cachedEntryTexts = new Map<Element, string>();
    /** Returns the distinctive texts of all list entries that contain the element, the innermost first. */
    const getListEntryText = (element: Element | null): string => {
      if (!element || element === page.body || unclobber(element).clientHeight > maxListEntryHeight) return "";
      const cached = cachedEntryTexts.get(element);
      if (cached !== undefined) return cached;
      const neighbour = findNeighbourEntry(element);
      const outerEntryText = getListEntryText(unclobber(element).parentElement);
      const entryText = [neighbour ? getDistinctiveText(element, neighbour) : "", outerEntryText]
        .filter(Boolean)
        .join(" in ");
      cachedEntryTexts.set(element, entryText);
      return entryText;
    };
    const findNearbyPrice = (element: Element | null): string => {
      if (!element || unclobber(element).clientHeight > maxListEntryHeight) return "";
      const prices = getTexts(element).filter((text) => pricePattern.test(text));
      return prices.join() || findNearbyPrice(unclobber(element).parentElement);
    };
    const addTarget = (
      element: Element,
      { left, top, right, bottom }: DOMRect,
      isControl: boolean,
      isListEntry: boolean,
    ) => {
      const unclobbered = unclobber(element);
      const { parentElement } = unclobbered;
      const label = isControl ? getDistinctiveText(element, findNeighbourEntry(element)) : "";
      const root = unclobbered.getRootNode() as Document | ShadowRoot;
      const hitElement = unclobber(root).elementFromPoint(
        (Math.max(left, 0) + Math.min(right, innerWidth)) / 2,
        (Math.max(top, 0) + Math.min(bottom, innerHeight)) / 2,
      );
      const isCovered =
        hitElement !== null && !unclobbered.contains(hitElement) && !unclobber(hitElement).contains(element);
      const distinctiveListEntryText = getListEntryText(isListEntry ? element : parentElement);
      const price = tradeLabelPattern.test(label) ? findNearbyPrice(parentElement) : "";
      targets.push({ element, left, top, right, bottom, label, distinctiveListEntryText, price, isCovered });
    };
    const hasText = (element: Element) => {
      for (const node of unclobber(element).childNodes) if (node instanceof Text && /\S/.test(node.data)) return true;
      return false;
    };
    const addTargetsIn = (parent: Element | ShadowRoot, isInControl: boolean) => {
      let lastSkippedElement: Element | undefined;
      for (const element of unclobber(parent).children) {
        const unclobbered = unclobber(element);
        const box = unclobbered.getBoundingClientRect();
        const isEmpty = box.width < 1 || box.height < 1;
        const isOutsideView = box.bottom < 0 || box.right < 0 || box.top > innerHeight || box.left > innerWidth;
        if (isOutsideView && !isEmpty) {
          // Skips elements outside the visible area, unless their overflowing content may be visible.
          const resemblesLastSkipped =
            lastSkippedElement?.className === unclobbered.className &&
            lastSkippedElement?.localName === unclobbered.localName;
          const overflows = () =>
            unclobbered.scrollHeight > unclobbered.clientHeight || unclobbered.scrollWidth > unclobbered.clientWidth;
          if (resemblesLastSkipped || !overflows()) {
            lastSkippedElement = unclobbered;
            continue;
          }
        }
        let isControl = false;
        if (!isOutsideView && !isEmpty) {
          // Leaves out large elements, such as a dialog or a whole list, as their contents are the targets.
          isControl =
            box.height <= maxListEntryHeight &&
            (unclobbered.matches(controlSelector) || (!isInControl && getComputedStyle(element).cursor === "pointer"));
          // Treats list entries as targets, as lists often listen for clicks anywhere in an entry.
          const isListEntry =
            !isControl &&
            !isInControl &&
            element instanceof HTMLElement &&
            box.height <= maxListEntryHeight &&
            findNeighbourEntry(element) !== undefined;
          if (
            isControl ||
            isListEntry ||
            (!isInControl && (mediaTagPattern.test(unclobbered.localName) || hasText(element)))
          )
            addTarget(element, box, isControl, isListEntry);
        }
        // Skips the shapes of icons in buttons, and options that the page doesn't show itself. There may be 100,000.
        if ((isInControl || isControl) && unclobbered.localName === "svg") continue;
        if (element instanceof HTMLDataListElement) continue;
        if (element instanceof HTMLSelectElement && !element.multiple && element.size <= 1) continue;
        addTargetsIn(element, isInControl || isControl);
        const shadowRoot = unclobbered.shadowRoot ?? closedShadowRoots.get(element);
        if (!shadowRoot) continue;
        onShadowRoot(shadowRoot);
        addTargetsIn(shadowRoot, isInControl || isControl);
      }
    };
    if (page.body) addTargetsIn(page.body, false);
    return targets;
  };

  return {
    findTargets,
    /** Removes the cached texts of changed elements. Must be called for every change in the page. */
    removeCachedTexts(changes: readonly MutationRecord[]) {
      if (changes.length > 300) cachedTexts = new WeakMap();
      else
        for (const { target } of changes)
          for (let node: Node | null = target; node; node = unclobber(node).parentNode) cachedTexts.delete(node);
    },
  };
}
