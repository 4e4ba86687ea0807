import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { FillBar } from "./fill_bar.tsx";

test("updates its text after a browser extension has replaced the text nodes", () => {
  const createBar = (energy: number) => (
    <FillBar fraction={energy / 150} color="green">
      {energy}/{150}
    </FillBar>
  );
  const { container, rerender } = render(createBar(85));
  const textElement = container.querySelector("b")!;
  for (const node of [...textElement.childNodes]) {
    const wrapper = document.createElement("span");
    wrapper.textContent = node.textContent;
    node.replaceWith(wrapper);
  }
  rerender(createBar(90));
  expect(container.textContent).toBe("90/150");
});
