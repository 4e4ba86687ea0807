import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { BounceTabBar } from "./bounce_tab_bar.tsx";
import { FillBar } from "./fill_bar.tsx";

afterEach(cleanup);

/** Puts each text of an element into a new element, like browser extensions that translate or read aloud. */
function replaceTextNodes(parent: Element) {
  for (const node of [...parent.childNodes]) {
    if (node instanceof Element) {
      replaceTextNodes(node);
      continue;
    }
    const wrapper = document.createElement("font");
    wrapper.textContent = node.textContent;
    node.replaceWith(wrapper);
  }
}

test("updates a bar whose text a browser extension has replaced", () => {
  const createBar = (energy: number) => (
    <FillBar fraction={energy / 150} color="green">
      {energy}/{150}
    </FillBar>
  );
  const { container, rerender } = render(createBar(85));
  replaceTextNodes(container);
  rerender(createBar(90));
  expect(container.textContent).toBe("90/150");
});

test("changes tabs after a browser extension has replaced their labels", () => {
  const tabs = ["Targets", "War"].map((label) => ({ label, icon: <i /> }));
  const createTabBar = (selectedIndex: number) => (
    <BounceTabBar tabs={tabs} selectedIndex={selectedIndex} onTabChanged={(index) => rerender(createTabBar(index))} />
  );
  const { container, rerender } = render(createTabBar(0));
  replaceTextNodes(container);
  fireEvent.click(screen.getByRole("tab", { name: "War" }));
  expect(screen.getByRole("tab", { selected: true }).textContent).toBe("War");
});
