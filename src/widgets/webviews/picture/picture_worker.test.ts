import { expect, onTestFinished, test, vi } from "vitest";
import type { LiveViewRequest } from "../../../platform/live_view_protocol.ts";
import type { MessageToWorker } from "./picture_worker.ts";

test("replaces a dead connection when the app asks for a new one, and ignores the old one's late events", async () => {
  const lines: Line[] = [];
  class Line {
    static readonly OPEN = 1;
    readyState = 0;
    readonly sent: unknown[] = [];
    onopen?: () => void;
    onclose?: () => void;
    constructor() {
      lines.push(this);
    }
    open() {
      this.readyState = Line.OPEN;
      this.onopen?.();
    }
    send(text: string) {
      this.sent.push(JSON.parse(text));
    }
    close() {
      this.readyState = 2;
    }
  }
  let tell = (_event: { data: MessageToWorker }) => {};
  vi.stubGlobal("WebSocket", Line);
  vi.stubGlobal("postMessage", () => undefined);
  vi.stubGlobal("addEventListener", (_type: string, listener: (event: { data: MessageToWorker }) => void) => {
    tell = listener;
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  await import("./picture_worker.ts");
  const connect = () => {
    tell({ data: { url: "wss://home.test/pictures", protocols: [] } });
    lines.at(-1)?.open();
  };
  const send = (request: LiveViewRequest) => tell({ data: { send: request } });
  const show = { is: "show", view: 1, id: "a", width: 400, height: 600, ratio: 2 } as const;
  const scroll = { is: "wheel", view: 1, x: 9, y: 9, deltaX: 0, deltaY: 50, modifiers: 0 } as const;

  connect();
  send(show);
  connect();
  lines[0]?.onclose?.();
  send(scroll);
  expect(lines.map(({ sent }) => sent)).toEqual([[show], [show, scroll]]);

  // A phone closes the connection while the user copies text in another app.
  const paste = { is: "paste", view: 1, text: "copied" } as const;
  lines[1]!.close();
  send(scroll);
  send(paste);
  connect();
  expect(lines[2]!.sent).toEqual([show, paste]);
});
