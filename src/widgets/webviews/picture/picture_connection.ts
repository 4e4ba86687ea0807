import { find } from "../../../config/registry.ts";
import type { LiveViewEvent, LiveViewRequest, PictureMetadata } from "../../../platform/live_view_protocol.ts";
import { platform } from "../../../platform/platform.ts";
import type { MessageFromWorker, MessageToWorker } from "./picture_worker.ts";

type WithoutAreaNumber<R> = R extends { view: number } ? Omit<R, "view"> : never;
/** A request without the number of its picture area, which `PictureArea` adds. */
export type PictureAreaRequest = WithoutAreaNumber<LiveViewRequest>;

export type DrawnPicture = Omit<PictureMetadata, "view">;

interface PictureListener {
  onLiveViewEvent(event: LiveViewEvent): void;
  onPictureDrawn(picture: DrawnPicture): void;
  onConnectionChanged(isConnected: boolean): void;
}

const pictureListeners = new Map<number, PictureListener>();
let pictureWorker: Worker | undefined;
let isWorkerConnected = false;
let lastAreaNumber = 0;

function getWorker(): Worker {
  if (pictureWorker) return pictureWorker;
  pictureWorker = new Worker(new URL("./picture_worker.ts", import.meta.url), { type: "module" });
  const connectNow = keepWorkerConnected(pictureWorker);
  pictureWorker.onmessage = ({ data }: MessageEvent<MessageFromWorker>) => {
    if ("drawn" in data) pictureListeners.get(data.drawn.view)?.onPictureDrawn(data.drawn);
    else if ("news" in data) pictureListeners.get(data.news.view)?.onLiveViewEvent(data.news);
    else if ("answers" in data) connectNow();
    else {
      isWorkerConnected = data.connected;
      for (const listener of pictureListeners.values()) listener.onConnectionChanged(isWorkerConnected);
    }
  };
  return pictureWorker;
}

/**
 * Connects the worker whenever the app's main connection opens. Returns a function that connects again. The worker
 * itself can't notice a dead connection, e.g. after the phone has changed networks. While the main connection is
 * closed, another program may use the host's port, and would receive the token and all typed text.
 */
function keepWorkerConnected(worker: Worker): () => void {
  const hostConnection = find("HostConnection");
  const isHostConnected = () =>
    !hostConnection || hostConnection.state.value === "open" || hostConnection.state.value === "restarted";
  const connectNow = () => {
    if (isHostConnected()) worker.postMessage(platform().getSocketParams("/pictures") satisfies MessageToWorker);
  };
  connectNow();
  let wasHostConnected = isHostConnected();
  hostConnection?.state.listen((state) => {
    // Stops the worker when the app is open elsewhere. The host would refuse the worker forever, and Firefox would then
    // delay all connections, including the one that brings the app back.
    if (state === "elsewhere") worker.terminate();
    if (!wasHostConnected) connectNow();
    wasHostConnected = isHostConnected();
  });
  return connectNow;
}

/** An area on the screen that shows one web view. All areas share one connection. */
export class PictureArea {
  readonly areaNumber = ++lastAreaNumber;

  constructor(canvas: HTMLCanvasElement, listener: PictureListener) {
    pictureListeners.set(this.areaNumber, listener);
    const offscreenCanvas = canvas.transferControlToOffscreen();
    getWorker().postMessage({ canvas: offscreenCanvas, view: this.areaNumber } satisfies MessageToWorker, [
      offscreenCanvas,
    ]);
    if (isWorkerConnected) listener.onConnectionChanged(true);
  }

  send(request: PictureAreaRequest) {
    getWorker().postMessage({
      send: { ...request, view: this.areaNumber } as LiveViewRequest,
    } satisfies MessageToWorker);
  }

  close() {
    this.send({ is: "hide" });
    pictureListeners.delete(this.areaNumber);
    getWorker().postMessage({ forget: this.areaNumber } satisfies MessageToWorker);
  }
}
