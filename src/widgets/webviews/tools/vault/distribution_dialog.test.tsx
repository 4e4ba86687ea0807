import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { registerMock } from "../../../../testing.ts";
import { DistributionDialog } from "./distribution_dialog.tsx";

test.each([
  ["1234", "8,766", 1234],
  ["-500", "10,500", -500],
  ["-", "", null],
  ["12000", "", null],
])("sets the shares of a vault with $10,000 after typing %s", (text, otherShare, savedShare) => {
  registerMock("UserController", { playerName: "Mara" });
  const onUserShareSet = vi.fn();
  render(<DistributionDialog total={10_000} savedShares={null} onUserShareSet={onUserShareSet} onClose={() => {}} />);
  const [field, otherField] = screen.getAllByRole("textbox");
  for (let length = 1; length <= text.length; length++)
    fireEvent.change(field!, { target: { value: text.slice(0, length) } });
  expect(otherField).toHaveProperty("value", otherShare);
  fireEvent.click(screen.getByRole("button", { name: "Set" }));
  expect(onUserShareSet.mock.calls).toEqual(savedShare === null ? [] : [[savedShare]]);
});
