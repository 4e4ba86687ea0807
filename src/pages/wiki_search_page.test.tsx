/*
 * Checks the wiki search form from typed text to opened dialog, with navigation replaced by a
 * mock. An empty text leads to the wiki's start, any other to a search.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getGameUrl } from "../services/open_link.ts";
import { createTestApp, registerMock, type TestApp } from "../testing.ts";
import WikiSearchPage from "./wiki_search_page.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
});
afterEach(async () => {
  cleanup();
  await app.end();
});

// The second row has outer spaces and an ampersand: the spaces must be trimmed, and the inner
// characters percent-encoded.
test.each([
  ["", "Open the wiki", "wiki"],
  [" hit & run ", "Search the wiki", "wiki?search=hit%20%26%20run"],
])(`searches for %j with the button "%s"`, (text, name, path) => {
  const openDialog = vi.fn();
  registerMock("Navigation", { openDialog });
  render(<WikiSearchPage />);
  fireEvent.change(screen.getByRole("textbox"), { target: { value: text } });
  fireEvent.click(screen.getByRole("button", { name }));
  expect(openDialog).toHaveBeenCalledWith("WebPageDialog", { url: getGameUrl(path) });
});
