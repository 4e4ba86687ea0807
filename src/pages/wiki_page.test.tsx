/*
 * Checks that submitting the wiki page opens the right address in the web page dialog. Each row
 * holds the typed text, the button name it leads to and the expected path.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getGameUrl } from "../services/open_link.ts";
import { standIn, type TestApp, testApp } from "../testing.ts";
import WikiPage from "./wiki_page.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await testApp();
});
afterEach(async () => {
  cleanup();
  await app.end();
});

test.each([
  ["", "Open the wiki", "wiki"],
  [" hit & run ", "Search the wiki", "wiki?search=hit%20%26%20run"],
])(`searches for %j with the button "%s"`, (text, name, path) => {
  const openDialog = vi.fn();
  // Replaces the navigation before the page is used, so the click reaches the spy and no real
  // dialog opens.
  standIn("Navigation", { openDialog });
  render(<WikiPage />);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });
  fireEvent.click(screen.getByRole("button", { name }));
  expect(openDialog).toHaveBeenCalledWith("WebPageDialog", { url: getGameUrl(path) });
});
