/*
 * Renders nine sort orders, one of them a favourite and two with a help text, and checks which of
 * them share a row, where the hospital options stand, and that no order is lost or repeated.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { SortOptions } from "./sort_options.tsx";

afterEach(cleanup);

/**
 * Both directions of an order are neighbours here, because the grouping compares an order with the
 * row just before it. "bounty" has no direction and so no partner.
 */
const sorts = [
  ["levelDes", "By level (des)"],
  ["levelAsc", "By level (asc)"],
  ["nameDes", "By name (des)"],
  ["nameAsc", "By name (asc)"],
  ["bounty", "By bounty"],
  ["statsDes", "By stats (des)"],
  ["statsAsc", "By stats (asc)"],
  ["hospitalDes", "By time (des)"],
  ["hospitalAsc", "By time (asc)"],
] as const;

test("shows both directions of a sort order side by side in wide windows, except for favourites and orders with a help text", () => {
  // As a favourite, "nameAsc" leaves "nameDes" without a partner, and the help texts keep the two
  // "stats" orders apart. The "level" and "hospital" pairs remain.
  const { container } = render(
    <SortOptions
      sorts={sorts}
      selectedSort="hospitalDes"
      sortsMarkedAsFavorite={["nameAsc"]}
      helpBySort={{ statsDes: "Spied first", statsAsc: "Spied first" }}
      elementIfHospitalSortSelected={<p>Options</p>}
      onChoose={() => undefined}
      onToggleSortAsFavorite={() => undefined}
    />,
  );
  const sharedRows = [...container.querySelectorAll(".ls-two")];
  expect(sharedRows.map(({ textContent }) => textContent)).toEqual([
    "By level (des)By level (asc)",
    "By time (des)By time (asc)",
  ]);
  // The hospital options stand below the row, whichever direction is selected.
  expect(sharedRows[1]!.nextElementSibling).toBe(screen.getByText("Options"));
  // A favourite moves to the upper group instead of being copied there, so nine orders give nine
  // radio buttons.
  expect(screen.getAllByRole("radio")).toHaveLength(sorts.length);
});
