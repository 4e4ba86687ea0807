import { find } from "../../../config/registry.ts";
import type { Picture, PictureNews, PictureRequest } from "../../../platform/picture_wire.ts";
import { platform } from "../../../platform/platform.ts";
import type { FromWorker, ToWorker } from "./picture_worker.ts";

type WithoutView<R> = R extends { view: number } ? Omit<R, "view"> : never;
/** A request without the number of its picture area, which `PicturePlace` adds. */
export type PlaceRequest = WithoutView<PictureRequest>;

export type Drawn = Omit<Picture, "view">;

interface PictureListener {
  news(news: PictureNews): void;
  drawn(picture: Drawn): void;
  connected(yes: boolean): void;
}

const listeners = new Map<number, PictureListener>();
let worker: Worker | undefined;
let connected = false;
let count = 0;

function theWorker(): Worker {
  if (worker) return worker;
  worker = new Worker(new URL("./picture_worker.ts", import.meta.url), { type: "module" });
  const connectNow = connect(worker);
  worker.onmessage = ({ data }: MessageEvent<FromWorker>) => {
    if ("drawn" in data) listeners.get(data.drawn.view)?.drawn(data.drawn);
    else if ("news" in data) listeners.get(data.news.view)?.news(data.news);
    else if ("answers" in data) connectNow();
    else {
      connected = data.connected;
      for (const listener of listeners.values()) listener.connected(connected);
    }
  };
  return worker;
}

/**
 * Connects the worker whenever the app's main connection opens. Returns a function that connects again. The worker
 * itself can't notice a dead connection, e.g. after the phone has changed networks. While the main connection is
 * closed, another program may use the host's port, and would receive the token and all typed text.
 */
function connect(worker: Worker): () => void {
  const link = find("PageLink");
  const isOpen = () => !link || link.state.value === "open" || link.state.value === "restarted";
  const connectNow = () => {
    if (isOpen()) worker.postMessage(platform().line("/pictures") satisfies ToWorker);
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
export class PicturePlace {
  readonly view = ++count;

  constructor(canvas: HTMLCanvasElement, listener: PictureListener) {
    listeners.set(this.view, listener);
    const offscreen = canvas.transferControlToOffscreen();
    theWorker().postMessage({ canvas: offscreen, view: this.view } satisfies ToWorker, [offscreen]);
    if (connected) listener.connected(true);
  }

  send(request: PlaceRequest) {
    theWorker().postMessage({ send: { ...request, view: this.view } as PictureRequest } satisfies ToWorker);
  }

  close() {
    this.send({ is: "hide" });
    listeners.delete(this.view);
    theWorker().postMessage({ forget: this.view } satisfies ToWorker);
  }
}
