/*
 * Renders the layers of opened pages and dialogs with a real `Navigation` and small registered
 * pages, and checks what the user can see, reach and focus. Each test starts with an emptied
 * registry, registers its pages and then opens them by name through `Navigation`, which the
 * rendered layers observe. Promises that the tests control stand for the files of pages, so that
 * the loading state can be examined.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { registerPage } from "../../config/pages.ts";
import { clearRegistry, register } from "../../config/registry.ts";
import { Navigation } from "../../providers/navigation.ts";
import { standIn } from "../../testing.ts";
import { Broadcast } from "../../utils/broadcast.ts";
import { KuvoDialog } from "./kuvo_dialog.tsx";
import { MenuButton } from "./menu_button.tsx";
import { OpenDialogs, OpenPages, pageComponent } from "./open_pages.tsx";

afterEach(cleanup);

/** A registry with no more than "back" in it. */
function startAnew() {
  clearRegistry();
  return standIn("SettingsProvider", { goBackRequests: new Broadcast<true>() }).goBackRequests;
}

test("after a fresh start a page's name leads to what is registered now, and to nothing before that", async () => {
  for (const text of ["before", "after"]) {
    startAnew();
    expect(pageComponent("section:about")).toBeUndefined();
    registerPage("section:about", async () => ({ default: () => <p>{text}</p> }));
    const View = pageComponent("section:about")!;
    // The same component must come back for the same loader. With a new one on each call, React
    // would mount the page anew at each render and lose its state.
    expect(pageComponent("section:about")).toBe(View);
    render(<View />);
    await screen.findByText(text);
    cleanup();
  }
});

test('a section, and a page over it, say that they load until their files are there; "back" leads out of that page', async () => {
  const goBackRequests = startAnew();
  // Replaced by the promise's `done`, so that calling `come` lets both pages load at a moment that
  // the test chooses.
  let come = () => {};
  const files = new Promise<void>((done) => {
    come = done;
  });
  for (const name of ["section:about", "AlternativeKeysPage"] as const) {
    registerPage(name, async () => {
      await files;
      return { default: () => <p>The page</p> };
    });
  }
  const navigation = register("Navigation", new Navigation());
  const Section = pageComponent("section:about")!;
  render(
    <>
      <Section />
      <OpenPages />
    </>,
  );
  act(() => void navigation.open("AlternativeKeysPage", {}));
  // One text is from the section's placeholder, the other from the layer of the page over it.
  expect(screen.getAllByText("Loading...")).toHaveLength(2);
  // The loading layer itself listens for "back" and closes its page, as the page's own code isn't
  // there yet. The section's text remains.
  await act(async () => goBackRequests.add(true));
  expect(screen.getAllByText("Loading...")).toHaveLength(1);
  act(() => void navigation.open("AlternativeKeysPage", {}));
  come();
  expect(await screen.findAllByText("The page")).toHaveLength(2);
  expect(screen.queryByText("Loading...")).toBeNull();
});

test("the keyboard goes into a page that opens and back to where it was, unless it is needed elsewhere", async () => {
  startAnew();
  registerPage("AlternativeKeysPage", async () => ({ default: () => <p>The page</p> }));
  const navigation = register("Navigation", new Navigation());
  const run = () => void navigation.open("AlternativeKeysPage", {});
  render(
    <>
      <MenuButton path="" label="Opener" actions={[{ label: "Keys", run }]} />
      <input />
      <OpenPages />
    </>,
  );
  const opener = screen.getByRole("button");
  const open = async () => {
    // `fireEvent.click` doesn't move the focus as a real click does, so the opener gets it
    // explicitly.
    opener.focus();
    fireEvent.click(opener);
    fireEvent.click(screen.getByRole("menuitem"));
    const text = await screen.findByText("The page");
    expect(document.activeElement?.contains(text)).toBe(true);
    // The body contains the text too, so the line above would also pass if nothing had the focus.
    expect(document.activeElement).not.toBe(document.body);
  };
  await open();
  act(() => navigation.close());
  await vi.waitFor(() => expect(document.activeElement).toBe(opener));

  await open();
  // The closing layer gives the focus back only if it has fallen to the body. Here the text box
  // has it, so the opener must not take it.
  screen.getByRole("textbox").focus();
  act(() => navigation.close());
  expect(document.activeElement).toBe(screen.getByRole("textbox"));
});

test("what can't wait lies over an open dialog with all that is opened from it, and gives that back as it was", async () => {
  startAnew();
  const dialog = (
    <KuvoDialog name="Dialog" onClose={() => undefined}>
      <input />
    </KuvoDialog>
  );
  registerPage("AlternativeKeysPage", async () => ({ default: () => dialog }));
  registerPage("WebViewPanic", async () => ({ default: () => <button type="button">Attack</button> }));
  registerPage("ShortcutsPage", async () => ({ default: () => <button type="button">Add</button> }));
  const navigation = register("Navigation", new Navigation());
  render(
    <>
      <OpenPages />
      <OpenDialogs />
    </>,
  );
  act(() => void navigation.ask("AlternativeKeysPage", {}));
  // The input is uncontrolled: "95" exists only in its DOM element and would be lost if the dialog
  // were unmounted in the meantime.
  fireEvent.change(await screen.findByRole("textbox"), { target: { value: "95" } });
  act(() => void navigation.open("WebViewPanic", {} as never, true));
  // Roles are found only where a dialog hides nothing.
  await screen.findByRole("button", { name: "Attack" });
  // Queries by role skip what is hidden from screen readers, so the dialog's input is still
  // mounted but not found.
  expect(screen.queryByRole("textbox")).toBeNull();
  // Opened without the urgent flag, but from an urgent page, so it must also be reachable above
  // the dialog.
  act(() => void navigation.open("ShortcutsPage", {}));
  await screen.findByRole("button", { name: "Add" });
  act(navigation.closeAll);
  expect((await screen.findByRole<HTMLInputElement>("textbox")).value).toBe("95");
});

test("an alarm that rings can be stopped whatever has come up since", async () => {
  startAnew();
  registerPage("RingingDialog", () => import("../notifications/ringing_dialog.tsx"));
  registerPage("WebViewPanic", async () => ({ default: () => <button type="button">Attack</button> }));
  const ringing = [
    { id: "1", kind: "alarm", message: "Hospital" },
    { id: "2", kind: "timer", message: "Hospital" },
  ] as const;
  const alarms = standIn("RingingAlarms", { ringing, stop: vi.fn() });
  const navigation = register("Navigation", new Navigation());
  render(
    <>
      <OpenPages />
      <OpenDialogs />
    </>,
  );
  act(() => void navigation.ask("RingingDialog", {}));
  await screen.findByRole("button", { name: "Stop" });
  // Both alarms have the same message, which is expected to be shown once.
  expect(screen.getAllByText("Hospital")).toHaveLength(1);
  act(() => void navigation.open("WebViewPanic", {} as never, true));
  await screen.findByText("Attack");
  // Finding the button by its role also proves that the urgent page, opened later, doesn't hide
  // the dialog from screen readers.
  fireEvent.click(screen.getByRole("button", { name: "Stop" }));
  expect(alarms.stop).toHaveBeenCalled();
});
