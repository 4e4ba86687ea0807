import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import JavascriptDialog from "./javascript_dialog.tsx";

afterEach(cleanup);

test("names the website in its dialogs, so that they can't look like the app's own", () => {
  render(<JavascriptDialog kind="prompt" message="Enter your API key again" initial="" host="stranger.test" />);
  expect(screen.getByText("stranger.test says")).toBeTruthy();
});
