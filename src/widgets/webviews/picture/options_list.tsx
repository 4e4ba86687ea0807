import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { ListOption } from "../../../platform/live_view_protocol.ts";
import { focusForKeyboard } from "../../common/focus_for_keyboard.ts";
import { ignoreHeldKey } from "../../common/on_enter.ts";
import { createListKeyHandler } from "./list_keys.ts";

const optionsPerBlock = 100;
/** Maximum length of a list whose options are all drawn at once. */
const maxFullyDrawnOptions = 500;
const getBlockOfOption = (index: number) => Math.floor(index / optionsPerBlock);
/** Estimated height of an option that was never drawn. Long labels need more. */
const typicalOptionHeight = 44;

interface OptionsListProps {
  options: readonly ListOption[];
  several: boolean;
  children(option: ListOption, index: number): ReactNode;
}

/**
 * The scrolling list of options. Draws a long list in blocks, and only those near the visible part, as a web page's list
 * may have 100,000 options.
 */
export function OptionsList({ options, several, children }: OptionsListProps) {
  const listRef = useRef<HTMLDivElement>(null);
  const blockHeights = useRef(new Map<number, number>());
  const [initialIndex] = useState(() => {
    const chosenIndex = options.findIndex(({ selected, disabled }) => selected && !disabled);
    return chosenIndex === -1 ? options.findIndex(({ disabled }) => !disabled) : chosenIndex;
  });
  const isFullyDrawn = options.length <= maxFullyDrawnOptions;
  const allBlocks = Array.from({ length: Math.ceil(options.length / optionsPerBlock) }, (_, block) => block);
  const [drawnBlocks, setDrawnBlocks] = useState<ReadonlySet<number>>(
    () => new Set(allBlocks.filter((block) => isFullyDrawn || Math.abs(block - getBlockOfOption(initialIndex)) <= 1)),
  );

  const findOptionElement = (index: number) =>
    listRef.current?.querySelector<HTMLElement>(`[data-index="${index}"]`) ?? null;
  const focusOption = (index: number) => {
    if (!findOptionElement(index))
      flushSync(() => setDrawnBlocks((blocks) => new Set([...blocks, getBlockOfOption(index)])));
    findOptionElement(index)?.focus();
  };
  const getFocusedIndex = () => Number((document.activeElement as HTMLElement | null)?.dataset.index ?? -1);
  const [moveFocusByKey] = useState(() => createListKeyHandler(options, getFocusedIndex, focusOption));

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a list that has just opened gets the focus
  useLayoutEffect(() => {
    const initialOption = findOptionElement(initialIndex);
    initialOption?.scrollIntoView({ block: "center" });
    focusForKeyboard(initialOption);
  }, []);
  useEffect(() => {
    if (isFullyDrawn) return;
    const list = listRef.current!;
    const observer = new IntersectionObserver(
      (changes) =>
        setDrawnBlocks((blocks) => {
          const newBlocks = new Set(blocks);
          for (const { target, isIntersecting, boundingClientRect } of changes) {
            const block = Number((target as HTMLElement).dataset.block);
            if (isIntersecting) newBlocks.add(block);
            // Keeps the block with the focus, as keys would otherwise do nothing after scrolling.
            else if (newBlocks.has(block) && !target.contains(document.activeElement)) {
              blockHeights.current.set(block, boundingClientRect.height);
              newBlocks.delete(block);
            }
          }
          return newBlocks;
        }),
      { root: list, rootMargin: "1000px 0px" },
    );
    for (const block of list.children) observer.observe(block);
    return () => observer.disconnect();
  }, [isFullyDrawn]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    ignoreHeldKey(event);
    // Chooses the option by Tab, too, as the lists of browsers do.
    if (event.key === "Tab" && !several) {
      event.preventDefault();
      if (event.target instanceof HTMLButtonElement) event.target.click();
    } else if (!event.defaultPrevented) moveFocusByKey(event);
  };
  const renderBlock = (block: number) => {
    const startIndex = block * optionsPerBlock;
    const blockOptions = options.slice(startIndex, startIndex + optionsPerBlock);
    if (!drawnBlocks.has(block)) {
      const height = blockHeights.current.get(block) ?? blockOptions.length * typicalOptionHeight;
      return <div key={block} data-block={block} style={{ height }} />;
    }
    return (
      <div key={block} data-block={block}>
        {blockOptions.map((option, indexInBlock) => {
          const index = startIndex + indexInBlock;
          return (
            <div key={index}>
              {option.group && option.group !== options[index - 1]?.group && (
                <p className="k-quiet k-t12" style={{ padding: "8px 8px 0", fontWeight: 700 }}>
                  {option.group}
                </p>
              )}
              {children(option, index)}
            </div>
          );
        })}
      </div>
    );
  };
  return (
    <div
      ref={listRef}
      role="listbox"
      tabIndex={0}
      aria-multiselectable={several}
      aria-label="Choose"
      style={{ maxHeight: "60vh", overflowY: "auto" }}
      onKeyDown={onKeyDown}
    >
      {allBlocks.map(renderBlock)}
    </div>
  );
}
