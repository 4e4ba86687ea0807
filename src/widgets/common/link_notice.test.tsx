import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { PageLink } from "../../platform/page_link.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { Typing } from "../webviews/picture/typing.ts";
import { SelectRow } from "./form.tsx";
import { LinkNotice } from "./link_notice.tsx";

afterEach(() => {
  cleanup();
  clock.reset();
});

test("after a restart of the host the page loads anew, but not while a dialog holds what the player writes", () => {
  clock.stopAt(0);
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  const link = { state: new ValueStream("restarted") } as unknown as PageLink;
  const later = () =>
    act(() => {
      clock.step(1000);
      ticker.beat();
    });
  render(
    <>
      <input defaultValue="a search" />
      <form>
        <input data-unsent="false" defaultValue="the stored key" />
      </form>
      <div role="dialog">
        <SelectRow label="Sound" value="on" options={[["on", "On"]]} onChange={() => undefined} />
        <textarea defaultValue="Ask Marta before you hit" aria-label="note" />
      </div>
    </>,
  );
  render(<LinkNotice link={link} />);
  later();
  expect(reload).not.toHaveBeenCalled();
  expect(screen.getByRole("status").textContent).toContain("when you are done writing");
  (screen.getByLabelText("note") as HTMLTextAreaElement).value = "";
  later();
  expect(reload).toHaveBeenCalledTimes(1);
});

test("what the player wrote on a page below another one is lost only if they say so", () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  const link = { state: new ValueStream("restarted") } as unknown as PageLink;
  render(
    <div style={{ display: "none" }}>
      <textarea data-unsent defaultValue="a list to import" />
    </div>,
  );
  render(<LinkNotice link={link} />);
  expect(reload).not.toHaveBeenCalled();
  expect(screen.getByRole("status").textContent).toContain("on another page");
  fireEvent.click(screen.getByRole("button"));
  expect(reload).toHaveBeenCalledTimes(1);
});

test("a text for the game's page, which ended with its host, is there to take along", () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  const typing = new Typing(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  const kind = { inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
  const place = { x: 20, y: 100, width: 300, height: 90 };
  const writeIn = (type: string, value: string) =>
    typing.follow({ ...kind, ...place, type, focus: 1, value, start: 0, end: 0, maxLength: null, readOnly: false });
  const restart = () => {
    const link = { state: new ValueStream("restarted") } as unknown as PageLink;
    return render(<LinkNotice link={link} />);
  };
  writeIn("textarea", "Dear Odette, bring the long ladder");
  const notice = restart();
  const text = within(screen.getByRole("alertdialog")).getByRole<HTMLTextAreaElement>("textbox");
  expect(text.value).toBe("Dear Odette, bring the long ladder");
  expect(reload).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Load the app anew" }));
  expect(reload).toHaveBeenCalledTimes(1);

  // An amount or a search is soon entered again.
  notice.unmount();
  typing.follow(null);
  writeIn("text", "250");
  restart();
  expect(reload).toHaveBeenCalledTimes(2);
});

test("when another device had the app meanwhile, the player gets what they were writing to take along", () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  const link = { state: new ValueStream("overtaken") } as unknown as PageLink;
  render(
    <div role="dialog">
      <input aria-label="name" defaultValue=" " />
      <textarea defaultValue="Ask Marta before you hit" />
    </div>,
  );
  render(<LinkNotice link={link} />);
  const cover = screen.getByRole("alertdialog");
  expect(within(cover).getByRole<HTMLTextAreaElement>("textbox").value).toBe("Ask Marta before you hit");
  expect(reload).not.toHaveBeenCalled();
});
