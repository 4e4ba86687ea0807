import { find } from "../../../config/registry.ts";
import type { Picture, PictureNews, PictureRequest } from "../../../platform/picture_wire.ts";
import { platform } from "../../../platform/platform.ts";
import type { FromWorker, ToWorker } from "./picture_worker.ts";

type WithoutView<R> = R extends { view: number } ? Omit<R, "view"> : never;
/** A request of one place, which knows its own number. */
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
 * Connects the worker whenever the app's own line opens, and returns how to do it again. Nobody tells the worker that its
 * line has died, as when the phone changes networks; the app's own line finds that out. While that one is cut, another
 * program may listen on the host's port: it would get the player's token and what they type.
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
    // It would be refused for ever. Firefox then keeps all lines back, also the one that brings the app back here.
    if (state === "elsewhere") worker.terminate();
    if (!wasOpen) connectNow();
    wasOpen = isOpen();
  });
  return connectNow;
}

/** One place on the screen where a web view is shown. All share one line. */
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
