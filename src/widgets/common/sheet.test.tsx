import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { Sheet } from "./sheet.tsx";

afterEach(cleanup);

test("renders a sheet inside its page even if it is open from the start", async () => {
  render(
    <main>
      <Sheet isAboveFilterBar open accessibleName="Filter" onClose={() => undefined}>
        All
      </Sheet>
    </main>,
  );
  const sheetText = await screen.findByText("All");
  expect(sheetText.closest("main")).not.toBeNull();
});
