import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { the } from "../../config/registry.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { StocksOptionsDialog } from "./stocks_options_dialog.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp();
  await the("SettingsProvider").whenLoaded;
});
afterEach(async () => {
  cleanup();
  await app.end();
});

test("stores the chosen ticket and data provider, and only valid fees", () => {
  const settings = the("SettingsProvider");
  render(<StocksOptionsDialog onClose={() => undefined} />);
  const chooseOption = (list: number, name: string) => {
    fireEvent.mouseDown(screen.getAllByRole("combobox")[list]!);
    fireEvent.click(screen.getByRole("option", { name }));
  };
  chooseOption(0, "Private");
  chooseOption(1, "Prometheus");
  const feeField = screen.getByRole("textbox", { name: "Market selling fee (%)" });
  for (const value of ["10", "150", ""]) {
    fireEvent.focus(feeField);
    fireEvent.change(feeField, { target: { value } });
  }
  // An empty field shows the fee that applies as soon as the user leaves it.
  fireEvent.blur(feeField);
  expect((feeField as HTMLInputElement).value).toBe("10");
  const { travelTicket, foreignStocksDataProvider, foreignStockSellingFee } = settings;
  expect([travelTicket, foreignStocksDataProvider, foreignStockSellingFee]).toEqual(["wlt", "prometheus", 10]);
});
