/**
 * Receives and draws the pictures of web views, and sends the user's input. Runs in a worker together with the
 * canvases, so that neither waits for the rest of the app.
 */
import { type Picture, type PictureNews, type PictureRequest, readPicture } from "../../../platform/picture_wire.ts";

export type ToWorker =
  | { canvas: OffscreenCanvas; view: number }
  | { forget: number }
  | { send: PictureRequest }
  | { url: string; protocols: string[] };

export type FromWorker =
  | { news: PictureNews }
  | { drawn: Picture }
  | { connected: boolean }
  /** The connection has closed, and a server responds at the host's address again. */
  | { answers: true };

const painters = new Map<number, (bitmap: ImageBitmap) => void>();
/** The last "show" request for each visible web view, in their order. Sent again on each new connection. */
const shown = new Map<number, PictureRequest>();
/**
 * Text that was typed or pasted while the connection was closed. Taps aren't kept, as the user sees another picture
 * later.
 */
let unsent: PictureRequest[] = [];
let line: WebSocket | undefined;
/** The newest socket, whether open or not. Events of older sockets are ignored. */
let latest: WebSocket | undefined;
/** Number of the last drawn picture. Each connection counts from the beginning. */
let newest = 0;
let waitMs = 250;

const tell = (message: FromWorker) => postMessage(message);

/** Replaces the connection, even if it seems open: the browser may notice a dead connection only minutes later. */
function connectAnew(url: string, protocols: string[]) {
  latest?.close();
  if (line) tell({ connected: false });
  line = undefined;
  connect(url, protocols);
}

function connect(url: string, protocols: string[]) {
  const socket = new WebSocket(url, protocols);
  latest = socket;
  socket.binaryType = "arraybuffer";
  socket.onopen = () => {
    line = socket;
    newest = 0;
    waitMs = 250;
    for (const request of [...shown.values(), ...unsent]) socket.send(JSON.stringify(request));
    unsent = [];
    tell({ connected: true });
  };
  socket.onmessage = ({ data }) => {
    if (socket !== line) return;
    if (typeof data === "string") tell({ news: JSON.parse(data) as PictureNews });
    else void draw(data as ArrayBuffer);
  };
  socket.onclose = () => {
    if (socket !== latest) return;
    if (line) tell({ connected: false });
    line = undefined;
    waitForAnswer();
  };
}

/**
 * Waits until the host's address responds, then reports that to the app, which knows whether this is the host and
 * connects again. Uses an ordinary request, as Firefox delays new sockets by up to a minute after some have failed.
 */
function waitForAnswer() {
  const before = latest;
  // False if a newer socket has been created meanwhile.
  const isDue = () => latest === before;
  setTimeout(() => {
    fetch("/", { method: "HEAD", cache: "no-store" }).then(
      () => isDue() && tell({ answers: true }),
      () => isDue() && waitForAnswer(),
    );
  }, waitMs);
  waitMs = Math.min(waitMs * 2, 4000);
}

/**
 * Returns a function that draws bitmaps on this canvas: without a copy if the browser supports that. Call only once for
 * each canvas, as some browsers refuse a second context.
 */
function painterOf(canvas: OffscreenCanvas): (bitmap: ImageBitmap) => void {
  const whole = canvas.getContext("bitmaprenderer");
  if (whole) return (bitmap) => whole.transferFromImageBitmap(bitmap);
  const copy = canvas.getContext("2d", { alpha: false });
  return (bitmap) => {
    if (canvas.width !== bitmap.width || canvas.height !== bitmap.height) {
      canvas.width = bitmap.width;
      canvas.height = bitmap.height;
    }
    copy?.drawImage(bitmap, 0, 0);
    bitmap.close();
  };
}

async function draw(message: ArrayBuffer) {
  const from = line;
  const { jpeg, picture, ...where } = readPicture(message);
  const paint = painters.get(where.view);
  // Skips a damaged picture, as the next one replaces it.
  const bitmap = paint && (await createImageBitmap(new Blob([jpeg], { type: "image/jpeg" })).catch(() => undefined));
  // Skips pictures of a former connection, and pictures that are older than the last one. Two are decoded at a time,
  // and the newer one may be ready first.
  if (from !== line || (bitmap && picture < newest)) return bitmap?.close();
  if (paint && bitmap) {
    newest = picture;
    paint(bitmap);
    tell({ drawn: { ...where, picture } });
  }
  send({ is: "drawn", view: where.view, picture });
}

function send(request: PictureRequest) {
  if (request.is === "show") {
    shown.set(request.view, request);
  } else if (request.is === "hide") {
    shown.delete(request.view);
  }
  if (line?.readyState === WebSocket.OPEN) line.send(JSON.stringify(request));
  else if ("turn" in request || request.is === "paste") unsent.push(request);
}

addEventListener("message", ({ data }: MessageEvent<ToWorker>) => {
  if ("send" in data) send(data.send);
  else if ("canvas" in data) painters.set(data.view, painterOf(data.canvas));
  else if ("forget" in data) painters.delete(data.forget);
  else connectAnew(data.url, data.protocols);
});
