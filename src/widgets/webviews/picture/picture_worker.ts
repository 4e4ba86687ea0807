/**
 * Receives and draws the pictures of web views, and sends the user's input. Runs in a worker together with the
 * canvases, so that neither waits for the rest of the app.
 */
import {
  decodePicture,
  type LiveViewEvent,
  type LiveViewRequest,
  type PictureMetadata,
} from "../../../platform/live_view_protocol.ts";

export type MessageToWorker =
  | { canvas: OffscreenCanvas; view: number }
  | { forget: number }
  | { send: LiveViewRequest }
  | { url: string; protocols: string[] };

export type MessageFromWorker =
  | { news: LiveViewEvent }
  | { drawn: PictureMetadata }
  | { connected: boolean }
  /** Reports that a server responds at the host's address again after the connection has closed. */
  | { answers: true };

const drawFunctionByLiveView = new Map<number, (bitmap: ImageBitmap) => void>();
/** The last "show" request for each visible web view, in their order. Sent again on each new connection. */
const lastShowRequestByLiveView = new Map<number, LiveViewRequest>();
/**
 * Time for which sent texts are kept. A dead connection loses texts without an error until the app replaces it, after
 * less than half this time.
 */
const sentTextRetentionMs = 60_000;
/**
 * Text that was typed or pasted while the connection was closed, or within the last minute. Taps aren't kept, as the
 * user sees another picture later.
 */
let textRequestsToRepeat: LiveViewRequest[] = [];
let lastTextNumber = 0;
let lastPressNumber = 0;
/** The connection on which the current press has begun. */
let pressSocket: WebSocket | undefined;
let connectedSocket: WebSocket | undefined;
/** The newest socket, whether open or not. Events of older sockets are ignored. */
let newestSocket: WebSocket | undefined;
/** Number of the last drawn picture. Each connection counts from the beginning. */
let lastDrawnPictureNumber = 0;
let retryDelayMs = 250;

const sendToApp = (message: MessageFromWorker) => postMessage(message);

/** Replaces the connection, even if it seems open: the browser may notice a dead connection only minutes later. */
function replaceConnection(url: string, protocols: string[]) {
  newestSocket?.close();
  if (connectedSocket) sendToApp({ connected: false });
  connectedSocket = undefined;
  connectToHost(url, protocols);
}

function connectToHost(url: string, protocols: string[]) {
  const socket = new WebSocket(url, protocols);
  newestSocket = socket;
  socket.binaryType = "arraybuffer";
  socket.onopen = () => {
    connectedSocket = socket;
    lastDrawnPictureNumber = 0;
    retryDelayMs = 250;
    textRequestsToRepeat = textRequestsToRepeat.map((request) => ({ sentAt: performance.now(), ...request }));
    for (const request of [...lastShowRequestByLiveView.values(), ...textRequestsToRepeat])
      socket.send(JSON.stringify(request));
    sendToApp({ connected: true });
  };
  socket.onmessage = ({ data }) => {
    if (socket !== connectedSocket) return;
    if (typeof data === "string") sendToApp({ news: JSON.parse(data) as LiveViewEvent });
    else void drawPicture(data as ArrayBuffer);
  };
  socket.onclose = () => {
    if (socket !== newestSocket) return;
    if (connectedSocket) sendToApp({ connected: false });
    connectedSocket = undefined;
    reportWhenHostResponds();
  };
}

/**
 * Waits until the host's address responds, then reports that to the app, which knows whether this is the host and
 * connects again. Uses an ordinary request, as Firefox delays new sockets by up to a minute after some have failed.
 */
function reportWhenHostResponds() {
  const previousSocket = newestSocket;
  // Returns false if a newer socket has been created meanwhile.
  const isStillNewest = () => newestSocket === previousSocket;
  setTimeout(() => {
    fetch("/", { method: "HEAD", cache: "no-store" }).then(
      () => isStillNewest() && sendToApp({ answers: true }),
      () => isStillNewest() && reportWhenHostResponds(),
    );
  }, retryDelayMs);
  retryDelayMs = Math.min(retryDelayMs * 2, 4000);
}

/**
 * Returns a function that draws bitmaps on this canvas: without a copy if the browser supports that. Call only once for
 * each canvas, as some browsers refuse a second context.
 */
function createDrawBitmapFunction(canvas: OffscreenCanvas): (bitmap: ImageBitmap) => void {
  const bitmapContext = canvas.getContext("bitmaprenderer");
  if (bitmapContext) return (bitmap) => bitmapContext.transferFromImageBitmap(bitmap);
  const canvasContext = canvas.getContext("2d", { alpha: false });
  return (bitmap) => {
    if (canvas.width !== bitmap.width || canvas.height !== bitmap.height) {
      canvas.width = bitmap.width;
      canvas.height = bitmap.height;
    }
    canvasContext?.drawImage(bitmap, 0, 0);
    bitmap.close();
  };
}

async function drawPicture(message: ArrayBuffer) {
  const sourceSocket = connectedSocket;
  const { jpeg, picture, ...viewAndPosition } = decodePicture(message);
  const drawBitmap = drawFunctionByLiveView.get(viewAndPosition.view);
  // Skips a damaged picture, as the next one replaces it.
  const bitmap =
    drawBitmap && (await createImageBitmap(new Blob([jpeg], { type: "image/jpeg" })).catch(() => undefined));
  // Skips pictures of a former connection, and pictures that are older than the last one. Two are decoded at a time,
  // and the newer one may be ready first.
  if (sourceSocket !== connectedSocket || (bitmap && picture < lastDrawnPictureNumber)) return bitmap?.close();
  if (drawBitmap && bitmap) {
    lastDrawnPictureNumber = picture;
    drawBitmap(bitmap);
    sendToApp({ drawn: { ...viewAndPosition, picture } });
  }
  sendToHost({ is: "drawn", view: viewAndPosition.view, picture });
}

function sendToHost(request: LiveViewRequest) {
  if (request.is === "show") {
    lastShowRequestByLiveView.set(request.view, request);
  } else if (request.is === "hide") {
    lastShowRequestByLiveView.delete(request.view);
  }
  const now = performance.now();
  const isConnected = connectedSocket?.readyState === WebSocket.OPEN;
  const sentRequest = isConnected ? { ...request, sentAt: now } : request;
  if (request.is === "touch" || request.is === "mouse") {
    if (request.type === "start" || request.type === "down") pressSocket = connectedSocket;
    else if (request.type === "up" || (request.is === "touch" && request.isTap)) {
      lastPressNumber++;
      // Leaves out the number if the beginning of the press may be lost.
      if (pressSocket === connectedSocket) sentRequest.pressNumber = lastPressNumber;
    }
  }
  if ("typedInputNumber" in request || request.is === "paste") {
    Object.assign(sentRequest, { textNumber: ++lastTextNumber, pressNumber: lastPressNumber });
    textRequestsToRepeat = textRequestsToRepeat.filter(({ sentAt = now }) => now - sentAt < sentTextRetentionMs);
    textRequestsToRepeat.push(sentRequest);
  }
  if (isConnected) connectedSocket?.send(JSON.stringify(sentRequest));
}

addEventListener("message", ({ data }: MessageEvent<MessageToWorker>) => {
  if ("send" in data) sendToHost(data.send);
  else if ("canvas" in data) drawFunctionByLiveView.set(data.view, createDrawBitmapFunction(data.canvas));
  else if ("forget" in data) drawFunctionByLiveView.delete(data.forget);
  else replaceConnection(data.url, data.protocols);
});
