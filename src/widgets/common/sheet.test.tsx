import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { Sheet } from "./sheet.tsx";

afterEach(cleanup);

test("a sheet that is open from its first moment stands in its page, too", async () => {
  render(
    <main>
      <Sheet onBar open label="Filter" onClose={() => undefined}>
        All
      </Sheet>
    </main>,
  );
  const all = await screen.findByText("All");
  expect(all.closest("main")).not.toBeNull();
});
