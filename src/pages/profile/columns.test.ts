import { expect, test } from "vitest";
import { cardNames } from "./cards/cards.ts";
import { inColumns } from "./columns.ts";

test("the columns keep the player's order, and none is empty while another could share", () => {
  for (const order of [cardNames, cardNames.toReversed(), ["Misc", "Bars", "Status"]]) {
    const columns = inColumns(order);
    expect(columns.flat()).toEqual(order);
    expect(columns.map(({ length }) => length)).not.toContain(0);
  }
  expect(inColumns(["Misc"]).flat()).toEqual(["Misc"]);
});
