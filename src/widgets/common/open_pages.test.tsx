import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { registerPage } from "../../config/pages.ts";
import { clearRegistry } from "../../config/registry.ts";
import { pageComponent } from "./open_pages.tsx";

afterEach(cleanup);

test("after a fresh start a page's name leads to what is registered now, and to nothing before that", async () => {
  for (const text of ["before", "after"]) {
    clearRegistry();
    expect(pageComponent("section:about")).toBeUndefined();
    registerPage("section:about", async () => ({ default: () => <p>{text}</p> }));
    const View = pageComponent("section:about")!;
    expect(pageComponent("section:about")).toBe(View);
    render(<View />);
    await screen.findByText(text);
    cleanup();
  }
});
