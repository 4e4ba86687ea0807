import type { ListOption } from "../../../src/platform/live_view_protocol.ts";
import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Lets the app open select lists, the suggestions of text fields, and date, time and colour fields, as the engine draws
 * them outside the page, where no picture shows them.
 */
export function letAppOpenPickersAndSetValues({
  sendMessage,
  listen,
  toBoxRect,
  isPicker,
  isTextField,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "chooseOptions" | "setPickerValue"> {
  let lastPickerNumber = 0;
  let elementWithOpenPicker: HTMLSelectElement | HTMLInputElement | undefined;
  let lastPointerType = "mouse";
  /** When a letter was last typed into a closed list, which chooses an option by the letters typed. */
  let lastLetterAt = Number.NEGATIVE_INFINITY;
  /** Time after a letter in which a space belongs to the same text. The engine allows a little more. */
  const maxTypingPauseMs = 900;

  const openList = (select: HTMLSelectElement) => {
    const options = [...select.options].map((option): ListOption => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null;
      const disabled = option.disabled || group?.disabled || undefined;
      return {
        label: option.label,
        group: group?.label || undefined,
        disabled,
        selected: option.selected || undefined,
      };
    });
    const rect = toBoxRect(select.getBoundingClientRect());
    sendMessage({ is: "list", list: ++lastPickerNumber, several: select.multiple, options, rect });
  };
  const hasSuggestions = (element: unknown): element is HTMLInputElement =>
    element instanceof HTMLInputElement && isTextField(element) && element.list !== null;
  const maxShownSuggestions = 200;
  /** The suggestions in the open list. */
  let shownSuggestions: HTMLOptionElement[] = [];
  /** Opens a list of the first suggestions that contain the typed text. Returns false if there are none. */
  const openSuggestions = (input: HTMLInputElement): boolean => {
    const suggestions = [...(input.list?.options ?? [])].filter(({ value }) => value !== "");
    // Offers all of them again after one was chosen.
    const isChosen = suggestions.some(({ value }) => value === input.value);
    const typedText = isChosen ? "" : input.value.toLowerCase();
    const matches = suggestions.filter(({ value, label }) => `${value}\n${label}`.toLowerCase().includes(typedText));
    if (matches.length === 0) return false;
    shownSuggestions = matches.slice(0, maxShownSuggestions);
    const options = shownSuggestions.map(
      ({ value, label }): ListOption => ({
        label: label && label !== value ? `${value} (${label})` : value,
        selected: value === input.value || undefined,
      }),
    );
    const hiddenCount = matches.length - shownSuggestions.length;
    if (hiddenCount > 0)
      options.push({ label: `${hiddenCount} more. Type in the field to find them.`, disabled: true });
    const rect = toBoxRect(input.getBoundingClientRect());
    sendMessage({ is: "list", list: ++lastPickerNumber, several: false, options, rect });
    return true;
  };
  const openPicker = (input: HTMLInputElement) => {
    const { type, value, min, max, step } = input;
    const rect = toBoxRect(input.getBoundingClientRect());
    sendMessage({ is: "picker", picker: ++lastPickerNumber, type: type as "date", value, min, max, step, rect });
  };
  /** Opens the list or picker in the app if the target has one. Returns whether it did. */
  const openInApp = (target: EventTarget | undefined): boolean => {
    // Allows a frame to open a list only after a user action, as a foreign frame could otherwise cover the app at any
    // time.
    if (window !== top && !navigator.userActivation.isActive) return false;
    const element = target instanceof HTMLOptionElement ? target.closest("select") : target;
    if (element instanceof HTMLSelectElement) {
      // Leaves lists that are always open to the mouse. A finger can't choose several options there.
      if (element.disabled || (lastPointerType === "mouse" && (element.multiple || element.size > 1))) return false;
    } else if (!(isPicker(element) || hasSuggestions(element)) || element.disabled || element.readOnly) return false;
    element.focus();
    elementWithOpenPicker = element;
    if (hasSuggestions(element)) return openSuggestions(element);
    if (element instanceof HTMLSelectElement) openList(element);
    else openPicker(element);
    return true;
  };
  const getTarget = (event: Event) => event.composedPath()[0];
  const openInAppInstead = (event: Event) => {
    if (openInApp(getTarget(event))) event.preventDefault();
  };

  listen("pointerdown", (event) => {
    lastPointerType = event.pointerType;
  });
  listen("mousedown", (event) => {
    if (event.button === 0 && !(getTarget(event) instanceof HTMLInputElement)) openInAppInstead(event);
  });
  /** Whether a mouse or finger is on the icon at the right end of a field. */
  const isOnPickerIcon = (input: HTMLInputElement, { clientX }: MouseEvent) => {
    const { fontSize, paddingRight } = getComputedStyle(input);
    const distance = input.getBoundingClientRect().right - clientX;
    return distance >= 0 && distance < Number.parseFloat(paddingRight) + Number.parseFloat(fontSize) + 10;
  };
  listen("click", (event) => {
    const target = getTarget(event);
    if (hasSuggestions(target) && isOnPickerIcon(target, event)) openInAppInstead(event);
    if (!isPicker(target)) return;
    // Opens no picker after a mouse click on a part of the date, which the user then types in the page. A click from the
    // keyboard has `detail` 0.
    const isOnDatePart =
      lastPointerType === "mouse" && event.detail > 0 && target.type !== "color" && !isOnPickerIcon(target, event);
    if (isOnDatePart) event.preventDefault();
    else openInAppInstead(event);
  });
  listen("keydown", (event) => {
    const target = getTarget(event);
    if (hasSuggestions(target)) {
      // Leaves the arrow key to the page where it changes a number or selects text.
      const changesNumber = target.type === "number" && !event.altKey;
      if (event.key === "ArrowDown" && !event.shiftKey && !changesNumber) openInAppInstead(event);
      return;
    }
    const isSelectList = target instanceof HTMLSelectElement;
    if (isSelectList && event.key.length === 1) {
      const isInTypedText = event.timeStamp - lastLetterAt < maxTypingPauseMs;
      if (event.key !== " " || isInTypedText) lastLetterAt = event.timeStamp;
      if (event.key === " " && isInTypedText) return;
    }
    const isOpeningKey = /^( |F4)$/.test(event.key) || (event.altKey && event.key === "ArrowDown");
    const isOpeningListKey = isSelectList && (event.key === "Enter" || (event.altKey && event.key === "ArrowUp"));
    if (isOpeningKey || isOpeningListKey) openInAppInstead(event);
  });
  listen("kuvo-open", openInAppInstead);

  const dispatchChange = (element: HTMLElement) => {
    element.dispatchEvent(new Event("input", { bubbles: true, composed: true }));
    element.dispatchEvent(new Event("change", { bubbles: true }));
  };
  const setValue = (input: HTMLInputElement, value: string | undefined) => {
    if (value === undefined || input.value === value) return;
    input.value = value;
    dispatchChange(input);
  };
  return {
    chooseOptions(listNumber, optionIndexes) {
      if (listNumber !== lastPickerNumber || !elementWithOpenPicker) return;
      if (elementWithOpenPicker instanceof HTMLInputElement) {
        setValue(elementWithOpenPicker, shownSuggestions[optionIndexes[0] ?? -1]?.value);
        return;
      }
      // Doesn't read an option's `index`, for which the engine counts all options before it.
      const options = [...elementWithOpenPicker.options];
      const selectedIndexes = options.flatMap((option, index) => (option.selected ? [index] : []));
      if (selectedIndexes.join() === optionIndexes.join()) return;
      if (elementWithOpenPicker.multiple) {
        const chosenIndexes = new Set(optionIndexes);
        for (const [index, option] of options.entries())
          if (option.selected !== chosenIndexes.has(index)) option.selected = !option.selected;
      } else elementWithOpenPicker.selectedIndex = optionIndexes[0] ?? -1;
      dispatchChange(elementWithOpenPicker);
    },
    setPickerValue(pickerNumber, value) {
      if (pickerNumber === lastPickerNumber && elementWithOpenPicker instanceof HTMLInputElement)
        setValue(elementWithOpenPicker, value);
    },
  };
}
