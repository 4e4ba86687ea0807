/*
 * Renders a keyed list in changing orders and collects the cards that carry `data-new` after each
 * change, with the layout values that the check measures replaced by mocks.
 */
import { render } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { getLayoutPartAttribute } from "./layout_parts.ts";
import { expectCardToLeave, startBlockingTapsOnMovedItems } from "./moved_items.ts";

test("accepts taps on the card that takes a fought player's place, but not on later changes of the list", async () => {
  // The test environment has no layout, so this list places its cards itself, 100 px below each other.
  vi.spyOn(HTMLElement.prototype, "offsetWidth", "get").mockReturnValue(100);
  vi.spyOn(HTMLElement.prototype, "offsetTop", "get").mockImplementation(function (this: HTMLElement) {
    return this.parentElement?.matches("ul") ? [...this.parentElement.children].indexOf(this) * 100 : 0;
  });
  // The check calls this on cards, so an environment without it needs a substitute.
  HTMLElement.prototype.getAnimations ??= () => [];
  const createList = (names: string[]) => (
    <section {...getLayoutPartAttribute("scroller")}>
      <ul {...getLayoutPartAttribute("movingItems")}>
        {names.map((name) => (
          <li key={name}>{name}</li>
        ))}
      </ul>
    </section>
  );
  startBlockingTapsOnMovedItems();
  const { container, rerender } = render(createList([]));
  const showAndGetBlockedNames = async (...names: string[]) => {
    rerender(createList(names));
    // The check runs in an animation frame requested after the change; the second frame makes sure
    // that it is over.
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    const blockedNames = [...container.querySelectorAll("[data-new]")].map(({ textContent }) => textContent);
    await vi.waitFor(() => expect(container.querySelector("[data-new]")).toBeNull());
    return blockedNames;
  };
  await showAndGetBlockedNames("Ann", "Bo", "Cleo");
  expectCardToLeave(container.querySelector("li")!);
  // Bo moves from 100 px to Ann's old place at 0 and stays free, while Cleo and Ann move
  // elsewhere.
  expect(await showAndGetBlockedNames("Bo", "Cleo", "Ann")).toEqual(["Cleo", "Ann"]);
  // Cleo now takes Ann's place at 200 px but is blocked, because Bo's move has used up the
  // expectation.
  expect(await showAndGetBlockedNames("Bo", "Ann", "Cleo")).toEqual(["Ann", "Cleo"]);
});
