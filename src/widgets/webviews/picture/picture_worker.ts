/**
 * The line on which web views are shown and get their input. It lives in a worker with the canvases, so that neither
 * waits for the app: pictures are unpacked and drawn here, input goes out as it comes.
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
  /** The line was cut, and something answers at the host's address again. */
  | { answers: true };

const painters = new Map<number, (bitmap: ImageBitmap) => void>();
/** The last "show" of each shown view, in their order: a new connection hears them again. */
const shown = new Map<number, PictureRequest>();
/** What was typed or pasted while the line was cut. Taps would hit what the player no longer sees. */
let unsent: PictureRequest[] = [];
let line: WebSocket | undefined;
/** The last one that was tried, open or not: nothing that an older one still brings counts. */
let latest: WebSocket | undefined;
/** Number of the last picture that was drawn; each connection counts anew. */
let newest = 0;
let waitMs = 250;

const tell = (message: FromWorker) => postMessage(message);

/** Also where there seems to be a line: one that died unseen says so only minutes later. */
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
 * Firefox keeps each new socket back for up to a minute once some have failed: a plain request goes ahead. The page, which
 * knows whether the answer can be the host's, then has the line opened again.
 */
function waitForAnswer() {
  const before = latest;
  // The page may have had a new one made meanwhile.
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
 * How this canvas takes a picture: as it is, where the browser can hand it over, else as a copy. Asked once, as some
 * browsers refuse to say it again.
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
  // One that broke on its way is left out: the next makes it good.
  const bitmap = paint && (await createImageBitmap(new Blob([jpeg], { type: "image/jpeg" })).catch(() => undefined));
  // Two are unpacked at a time, and the smaller one may be done first. Another line counts anew.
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
