/*
 * Renders the two recovery views directly with fixed props, so neither `AuthRecovery` nor a
 * running countdown is involved. The checks cover which step is marked for a given time, and where
 * the focus lands once the time is up.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import AuthenticationLoadingWidget from "./authentication_loading_widget.tsx";
import AuthenticationTimeoutWidget from "./authentication_timeout_widget.tsx";

afterEach(cleanup);

// The rows sit at the edges of the three-second steps: 13 gives floor((15 - 13) / 3) = 0, and 12
// gives 1. Creating a user selects the last step whatever the time.
test.each([
  [15, false, "Checking existing session"],
  [13, false, "Checking existing session"],
  [12, false, "Reconnecting..."],
  [9, false, "Still trying..."],
  [7, true, "Creating new session"],
  [1, true, "Creating new session"],
])("shows the current step with %i seconds left (creating a user: %s): %s", (secondsLeft, isCreating, stepLabel) => {
  render(<AuthenticationLoadingWidget secondsLeft={secondsLeft} isCreatingUser={isCreating} />);
  const activeItems = screen.getAllByRole("listitem").filter(({ className }) => className === "active");
  expect(activeItems.map(({ textContent }) => textContent)).toEqual([stepLabel]);
  expect(screen.getByRole("status").textContent).toBe(stepLabel);
  expect(screen.getByText(`Please keep the app open (${secondsLeft}s)`)).toBeTruthy();
});

test("focuses the message that the session couldn't be restored", () => {
  render(<AuthenticationTimeoutWidget acknowledge={() => undefined} />);
  expect(document.activeElement).toBe(screen.getByRole("alertdialog"));
});
