import { expect, onTestFinished, test, vi } from "vitest";
import type { LiveViewRequest } from "../../../platform/live_view_protocol.ts";
import type { MessageToWorker } from "./picture_worker.ts";

test("replaces a dead connection when the app asks for a new one, and ignores the old one's late events", async () => {
  const sockets: FakeSocket[] = [];
  class FakeSocket {
    static readonly OPEN = 1;
    readyState = 0;
    readonly sent: unknown[] = [];
    onopen?: () => void;
    onclose?: () => void;
    constructor() {
      sockets.push(this);
    }
    open() {
      this.readyState = FakeSocket.OPEN;
      this.onopen?.();
    }
    send(text: string) {
      this.sent.push(JSON.parse(text));
    }
    close() {
      this.readyState = 2;
    }
  }
  let postToWorker = (_event: { data: MessageToWorker }) => {};
  vi.stubGlobal("WebSocket", FakeSocket);
  vi.stubGlobal("postMessage", () => undefined);
  vi.stubGlobal("addEventListener", (_type: string, listener: (event: { data: MessageToWorker }) => void) => {
    postToWorker = listener;
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  await import("./picture_worker.ts");
  const openConnection = () => {
    postToWorker({ data: { url: "wss://home.test/pictures", protocols: [] } });
    sockets.at(-1)?.open();
  };
  const sendRequest = (request: LiveViewRequest) => postToWorker({ data: { send: request } });
  const showRequest = { is: "show", view: 1, id: "a", width: 400, height: 600, ratio: 2 } as const;
  const scrollRequest = { is: "wheel", view: 1, x: 9, y: 9, deltaX: 0, deltaY: 50, modifiers: 0 } as const;
  const sentAt = expect.any(Number);

  openConnection();
  sendRequest(showRequest);
  openConnection();
  sockets[0]?.onclose?.();
  sendRequest(scrollRequest);
  expect(sockets.map(({ sent }) => sent)).toEqual([
    [{ ...showRequest, sentAt }],
    [showRequest, { ...scrollRequest, sentAt }],
  ]);

  // Simulates a phone that closes the connection while the user copies text in another app.
  const pasteRequest = { is: "paste", view: 1, text: "copied" } as const;
  sockets[1]!.close();
  sendRequest(scrollRequest);
  sendRequest(pasteRequest);
  openConnection();
  const typedRequest = { is: "insert", view: 1, text: "typed", typedInputNumber: 1 } as const;
  sendRequest(typedRequest);
  const sentTexts = [
    { ...pasteRequest, textNumber: 1, pressNumber: 0, sentAt },
    { ...typedRequest, textNumber: 2, pressNumber: 0, sentAt },
  ];
  expect(sockets[2]!.sent).toEqual([showRequest, ...sentTexts]);
  // Repeats both, as the replaced connection may have been dead.
  openConnection();
  expect(sockets[3]!.sent).toEqual([showRequest, ...sentTexts]);

  // Taps a field, and taps another one while the connection is replaced.
  const touch = { is: "touch" as const, view: 1, points: [] };
  const sendTap = (reconnect = () => {}) => {
    sendRequest({ ...touch, type: "start" });
    reconnect();
    sendRequest({ ...touch, type: "end", isTap: true });
    sendRequest(typedRequest);
  };
  sendTap();
  expect(sockets[3]!.sent.slice(-2)).toMatchObject([{ pressNumber: 1 }, { textNumber: 3, pressNumber: 1 }]);
  sendTap(openConnection);
  expect(sockets[4]!.sent.slice(-2)).toEqual([
    { ...touch, type: "end", isTap: true, sentAt },
    { ...typedRequest, textNumber: 4, pressNumber: 2, sentAt },
  ]);

  // Scrolls while the connection is replaced. The text still belongs to the field of the last tap.
  sendTap();
  sendRequest({ ...touch, type: "start" });
  openConnection();
  sendRequest({ ...touch, type: "end", isTap: false });
  sendRequest(typedRequest);
  expect(sockets[5]!.sent.at(-1)).toMatchObject({ textNumber: 6, pressNumber: 3 });
});
