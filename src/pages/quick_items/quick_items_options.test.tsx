/*
 * Renders the personal options page in a test app and checks that the note for an empty list names
 * the gesture that currently adds items, also after the setting changes while the page is open.
 */
import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp } from "../../testing.ts";
import QuickItemsOptions from "./quick_items_options.tsx";

test("explains how to add the first quick item, depending on the long-press setting", async () => {
  const app = await createTestApp();
  // The page is unmounted first, because it reads its providers from the app that ends next.
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  render(<QuickItemsOptions owner="own" />);
  const findEmptyListNote = async () => (await screen.findByText(/No quick items yet/)).textContent;
  expect(await findEmptyListNote()).toContain('with the "+" button');
  // `act` applies the re-render caused by the setting before the note is read again.
  act(() => {
    the("SettingsProvider").quickItemsHoldToAdd = true;
  });
  expect(await findEmptyListNote()).toContain("with a long press on the quick items bar");
});
