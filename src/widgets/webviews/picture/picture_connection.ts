import { find } from "../../../config/registry.ts";
import type { LiveViewEvent, LiveViewRequest, PictureMetadata } from "../../../platform/live_view_protocol.ts";
import { platform } from "../../../platform/platform.ts";
import { isHostConnected } from "../../../services/is_host_connected.ts";
import type { MessageFromWorker, MessageToWorker } from "./picture_worker.ts";

type OmitLiveViewNumber<R> = R extends { view: number } ? Omit<R, "view"> : never;
/** A request without the number of its live view, which `LiveViewClient` adds. */
export type RequestWithoutLiveViewNumber = OmitLiveViewNumber<LiveViewRequest>;

export type DrawnPictureInfo = Omit<PictureMetadata, "view">;

interface PictureListener {
  onLiveViewEvent(event: LiveViewEvent): void;
  onPictureDrawn(picture: DrawnPictureInfo): void;
  onConnectionChanged(isConnected: boolean): void;
}

const listenerByLiveView = new Map<number, PictureListener>();
let pictureWorker: Worker | undefined;
let isWorkerConnected = false;
let lastLiveViewNumber = 0;

function getWorker(): Worker {
  if (pictureWorker) return pictureWorker;
  pictureWorker = new Worker(new URL("./picture_worker.ts", import.meta.url), { type: "module" });
  const connectNow = keepWorkerConnected(pictureWorker);
  pictureWorker.onmessage = ({ data }: MessageEvent<MessageFromWorker>) => {
    if ("drawn" in data) listenerByLiveView.get(data.drawn.view)?.onPictureDrawn(data.drawn);
    else if ("news" in data) listenerByLiveView.get(data.news.view)?.onLiveViewEvent(data.news);
    else if ("answers" in data) connectNow();
    else {
      isWorkerConnected = data.connected;
      for (const listener of listenerByLiveView.values()) listener.onConnectionChanged(isWorkerConnected);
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
  const connectNow = () => {
    if (isHostConnected()) worker.postMessage(platform().getHostWebSocketArgs("/pictures") satisfies MessageToWorker);
  };
  connectNow();
  let wasHostConnected = isHostConnected();
  find("HostConnection")?.stateStream.listenWithCurrentValue((state) => {
    // Stops the worker when the app is open elsewhere. The host would refuse the worker forever, and Firefox would then
    // delay all connections, including the one that brings the app back.
    if (state === "elsewhere") worker.terminate();
    if (!wasHostConnected) connectNow();
    wasHostConnected = isHostConnected();
  });
  return connectNow;
}

/** Shows one web view in a canvas and sends its requests. All live views share one connection. */
export class LiveViewClient {
  readonly liveViewNumber = ++lastLiveViewNumber;

  constructor(canvas: HTMLCanvasElement, listener: PictureListener) {
    listenerByLiveView.set(this.liveViewNumber, listener);
    const offscreenCanvas = canvas.transferControlToOffscreen();
    getWorker().postMessage({ canvas: offscreenCanvas, view: this.liveViewNumber } satisfies MessageToWorker, [
      offscreenCanvas,
    ]);
    if (isWorkerConnected) listener.onConnectionChanged(true);
  }

  send(request: RequestWithoutLiveViewNumber) {
    getWorker().postMessage({
      send: { ...request, view: this.liveViewNumber } as LiveViewRequest,
    } satisfies MessageToWorker);
  }

  closeLiveView() {
    this.send({ is: "hide" });
    listenerByLiveView.delete(this.liveViewNumber);
    getWorker().postMessage({ forget: this.liveViewNumber } satisfies MessageToWorker);
  }
}
