import { find } from "../../../config/registry.ts";
import type { LiveViewEvent, LiveViewRequest, Picture } from "../../../platform/live_view_protocol.ts";
import { platform } from "../../../platform/platform.ts";
import type { MessageFromWorker, MessageToWorker } from "./picture_worker.ts";

type WithoutView<R> = R extends { view: number } ? Omit<R, "view"> : never;
/** A request without the number of its picture area, which `PictureArea` adds. */
export type PictureAreaRequest = WithoutView<LiveViewRequest>;

export type DrawnPicture = Omit<Picture, "view">;

interface PictureListener {
  onNews(news: LiveViewEvent): void;
  onDrawn(picture: DrawnPicture): void;
  onConnected(yes: boolean): void;
}

const listeners = new Map<number, PictureListener>();
let worker: Worker | undefined;
let isConnected = false;
let lastViewNumber = 0;

function getWorker(): Worker {
  if (worker) return worker;
  worker = new Worker(new URL("./picture_worker.ts", import.meta.url), { type: "module" });
  const connectNow = connectWorker(worker);
  worker.onmessage = ({ data }: MessageEvent<MessageFromWorker>) => {
    if ("drawn" in data) listeners.get(data.drawn.view)?.onDrawn(data.drawn);
    else if ("news" in data) listeners.get(data.news.view)?.onNews(data.news);
    else if ("answers" in data) connectNow();
    else {
      isConnected = data.connected;
      for (const listener of listeners.values()) listener.onConnected(isConnected);
    }
  };
  return worker;
}

/**
 * Connects the worker whenever the app's main connection opens. Returns a function that connects again. The worker
 * itself can't notice a dead connection, e.g. after the phone has changed networks. While the main connection is
 * closed, another program may use the host's port, and would receive the token and all typed text.
 */
function connectWorker(worker: Worker): () => void {
  const link = find("HostConnection");
  const isOpen = () => !link || link.state.value === "open" || link.state.value === "restarted";
  const connectNow = () => {
    if (isOpen()) worker.postMessage(platform().socketParams("/pictures") satisfies MessageToWorker);
  };
  connectNow();
  let wasOpen = isOpen();
  link?.state.listen((state) => {
    // Stops the worker when the app is open elsewhere. The host would refuse the worker forever, and Firefox would then
    // delay all connections, including the one that brings the app back.
    if (state === "elsewhere") worker.terminate();
    if (!wasOpen) connectNow();
    wasOpen = isOpen();
  });
  return connectNow;
}

/** An area on the screen that shows one web view. All areas share one connection. */
export class PictureArea {
  readonly view = ++lastViewNumber;

  constructor(canvas: HTMLCanvasElement, listener: PictureListener) {
    listeners.set(this.view, listener);
    const offscreen = canvas.transferControlToOffscreen();
    getWorker().postMessage({ canvas: offscreen, view: this.view } satisfies MessageToWorker, [offscreen]);
    if (isConnected) listener.onConnected(true);
  }

  send(request: PictureAreaRequest) {
    getWorker().postMessage({ send: { ...request, view: this.view } as LiveViewRequest } satisfies MessageToWorker);
  }

  close() {
    this.send({ is: "hide" });
    listeners.delete(this.view);
    getWorker().postMessage({ forget: this.view } satisfies MessageToWorker);
  }
}
