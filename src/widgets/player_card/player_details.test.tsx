/*
 * Checks that a nearly empty record yields only the level and age rows; an age of 0 still counts
 * as known, because only null drops it.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { PlayerDetails } from "./player_details.tsx";

afterEach(cleanup);

test("leaves out the lines for which a player has no data", () => {
  render(<PlayerDetails player={{ ...TargetModel.createEmptyRecord(), name: "Ann", playerId: 7, level: 3, age: 0 }} />);
  expect(screen.getAllByRole("term").map(({ textContent }) => textContent)).toEqual(["Level:", "Age:"]);
});
