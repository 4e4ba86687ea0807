/** What the page tells of a file that it has loaded; times in milliseconds. */
export interface Resource {
  name?: string | null;
  initiatorType?: string | null;
  entryType?: string | null;
  startTime?: number | null;
  duration?: number | null;
  transferSize?: number | null;
  decodedBodySize?: number | null;
  redirectStart?: number | null;
  redirectEnd?: number | null;
  domainLookupStart?: number | null;
  domainLookupEnd?: number | null;
  connectStart?: number | null;
  connectEnd?: number | null;
  requestStart?: number | null;
  responseStart?: number | null;
  responseEnd?: number | null;
}

export const timeOf = ({ duration }: Resource) => Math.max(0, duration ?? 0);
export const typeOf = ({ initiatorType }: Resource) => initiatorType ?? "other";
const afterLastSlash = (text: string) => text.slice(text.lastIndexOf("/") + 1);
/** What the table is sorted by, with all that follows the file's name. */
export const lastPartOf = ({ name }: Resource) => afterLastSlash(name ?? "");

/** Null: the page names something that is no address. */
export function fileOf({ name }: Resource): { file: string; host: string; type: string } | null {
  if (!URL.canParse(name ?? "")) return null;
  const { pathname, hostname } = new URL(name!);
  const host = hostname.replace("www.", "");
  return { file: afterLastSlash(pathname) || host, host, type: pictureType(pathname) };
}

const pictureTypes: Record<string, string> = {
  apng: "image/apng",
  avif: "image/avif",
  bmp: "image/bmp",
  gif: "image/gif",
  ico: "image/x-icon",
  jpeg: "image/jpeg",
  jpg: "image/jpeg",
  png: "image/png",
  svg: "image/svg+xml",
  webp: "image/webp",
};
/** By how the address ends; empty: it is no picture. */
export const pictureType = (address: string) => pictureTypes[/\.(\w+)$/.exec(address)?.[1]?.toLowerCase() ?? ""] ?? "";

const colors: Record<string, string> = {
  script: "#FF9800",
  css: "#2196F3",
  img: "#AB47BC",
  fetch: "#4CAF50",
  xmlhttprequest: "#4CAF50",
  link: "#26A69A",
};
export const colorOf = (resource: Resource) => colors[typeOf(resource)] ?? "#9E9E9E";

export function formatMilliseconds(ms: number): string {
  if (ms < 1000) return `${Math.round(ms)} ms`;
  return ms < 60_000 ? `${(ms / 1000).toFixed(1)} s` : `${(ms / 60_000).toFixed(1)} m`;
}

const units = ["B", "KB", "MB", "GB"];
export function formatBytes(bytes: number): string {
  if (bytes <= 0) return "0 B";
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1);
  return `${(bytes / 1024 ** unit).toFixed(2)} ${units[unit]}`;
}

/** Of files from other sites a page mostly knows only the end: the moments before it are 0. */
const between = (start?: number | null, end?: number | null) => (start && end ? Math.max(0, end - start) : 0);

/** Where the time went. */
export const phasesOf = (one: Resource): [label: string, ms: number][] => [
  ["Redirect", between(one.redirectStart, one.redirectEnd)],
  ["DNS Lookup", between(one.domainLookupStart, one.domainLookupEnd)],
  ["Connection", between(one.connectStart, one.connectEnd)],
  ["Request Sent", between(one.requestStart, one.responseStart)],
  ["Response", between(one.responseStart, one.responseEnd)],
];

/** Some round times up to this one, for the chart's lines. */
export function stepsTo(most: number): number[] {
  const rough = most / 4;
  const size = 10 ** Math.floor(Math.log10(rough));
  const step = Math.max(1, size * ([1, 2, 5].find((one) => one * size >= rough) ?? 10));
  return Array.from({ length: Math.floor(most / step) }, (_, place) => (place + 1) * step);
}
