/** A file that the web page has loaded, as reported by the browser's Performance API. Times are in milliseconds. */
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

export const getResourceLoadMs = ({ duration }: Resource) => Math.max(0, duration ?? 0);
export const getInitiatorTypeOrOther = ({ initiatorType }: Resource) => initiatorType ?? "other";
const getTextAfterLastSlash = (text: string) => text.slice(text.lastIndexOf("/") + 1);
/** Returns the end of the URL including its query, by which the table sorts names. */
export const getNameForSorting = ({ name }: Resource) => getTextAfterLastSlash(name ?? "");

/** Returns the file's name, host and image type ("" for other files), or null if the file's URL is invalid. */
export function getFileNameHostAndImageType({
  name,
}: Resource): { fileName: string; host: string; imageType: string } | null {
  if (!URL.canParse(name ?? "")) return null;
  const { pathname, hostname } = new URL(name!);
  const host = hostname.replace("www.", "");
  return { fileName: getTextAfterLastSlash(pathname) || host, host, imageType: getImageMimeTypeOrEmpty(pathname) };
}

const imageMimeTypesByExtension: Record<string, string> = {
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
/** Returns the MIME type of an image by the URL's file extension, or "" for other files. */
export const getImageMimeTypeOrEmpty = (address: string) =>
  imageMimeTypesByExtension[/\.(\w+)$/.exec(address)?.[1]?.toLowerCase() ?? ""] ?? "";

const initiatorColors: Record<string, string> = {
  script: "#FF9800",
  css: "#2196F3",
  img: "#AB47BC",
  fetch: "#4CAF50",
  xmlhttprequest: "#4CAF50",
  link: "#26A69A",
};
export const getInitiatorColor = (resource: Resource) =>
  initiatorColors[getInitiatorTypeOrOther(resource)] ?? "#9E9E9E";

export function formatMilliseconds(ms: number): string {
  if (ms < 1000) return `${Math.round(ms)} ms`;
  return ms < 60_000 ? `${(ms / 1000).toFixed(1)} s` : `${(ms / 60_000).toFixed(1)} m`;
}

const byteUnits = ["B", "KB", "MB", "GB"];
export function formatBytes(bytes: number): string {
  if (bytes <= 0) return "0 B";
  const unit = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), byteUnits.length - 1);
  return `${(bytes / 1024 ** unit).toFixed(2)} ${byteUnits[unit]}`;
}

/**
 * Returns 0 if one of the times is unknown: for files from other sites, browsers report only the end of the response.
 */
const getMillisecondsBetweenOrZero = (start?: number | null, end?: number | null) =>
  start && end ? Math.max(0, end - start) : 0;

/** Splits a file's load time into the phases of its request. */
export const getRequestPhaseDurations = (one: Resource): [label: string, ms: number][] => [
  ["Redirect", getMillisecondsBetweenOrZero(one.redirectStart, one.redirectEnd)],
  ["DNS Lookup", getMillisecondsBetweenOrZero(one.domainLookupStart, one.domainLookupEnd)],
  ["Connection", getMillisecondsBetweenOrZero(one.connectStart, one.connectEnd)],
  ["Request Sent", getMillisecondsBetweenOrZero(one.requestStart, one.responseStart)],
  ["Response", getMillisecondsBetweenOrZero(one.responseStart, one.responseEnd)],
];

/** Returns round values up to `max` for the chart's grid lines. */
export function getGridLineValues(max: number): number[] {
  const roughStep = max / 4;
  const magnitude = 10 ** Math.floor(Math.log10(roughStep));
  const gridStep = Math.max(1, magnitude * ([1, 2, 5].find((one) => one * magnitude >= roughStep) ?? 10));
  return Array.from({ length: Math.floor(max / gridStep) }, (_, index) => (index + 1) * gridStep);
}
