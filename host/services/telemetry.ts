/*
 * Writes usage events and crash reports to a local log file or sends them to Google's services,
 * depending on the configured cloud. Without a cloud, it drops them. User properties and log lines
 * gather in memory: events for a real project carry the properties, and a crash report takes the
 * lines and clears them. File writes share one promise chain, while requests run independently.
 */
import { rename, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Telemetry } from "../../src/platform/cloud.ts";
import { clock } from "../../src/utils/clock.ts";
import type { JsonWritable } from "../../src/utils/exact_json.ts";
import { redactSecrets } from "../../src/utils/log.ts";
import { CloudHttpClient } from "../cloud/cloud_client.ts";
import { getInstallationId } from "../cloud/installation.ts";
import type { HostContext } from "../context.ts";
import { appendToFile, makePrivateFolder } from "../files/atomic_files.ts";

const maxFileBytes = 1_000_000;
const maxCrashReportLogLines = 60;

/**
 * Creates the service for usage statistics and crash reports. With the local cloud, both go to a file in the data
 * folder. A real project gets the crash reports, and the statistics if a `measurementId` is configured. Known secrets
 * are removed. The methods never reject.
 */
export function createTelemetryService(context: HostContext): Telemetry {
  const { cloud, client: clientConfig } = context.config;
  const client = new CloudHttpClient(context);
  const userProperties: Record<string, { value: string }> = {};
  /** Log lines for the next crash report. */
  let logLines: string[] = [];
  // End of the chain of file writes. Entries keep the order of the calls, and no write gets
  // between another's size check and its rename.
  let lastWrite: Promise<unknown> = Promise.resolve();

  async function appendToTelemetryFile(kind: string, text: string) {
    const folder = join(context.folder, "host");
    const path = join(folder, "telemetry.log");
    makePrivateFolder(folder);
    // The size is checked before appending, so the last entry may exceed the limit. A missing file
    // counts as 0 bytes. The rename replaces an earlier `.old` file, so old entries don't pile up.
    if (((await stat(path).catch(() => null))?.size ?? 0) > maxFileBytes) await rename(path, `${path}.old`);
    await appendToFile(path, `${clock.date().toISOString()} ${kind} ${redactSecrets(text)}\n`);
  }
  const appendInOrder = (kind: string, text: string) => {
    // Catches a failed write, as a rejected promise in the chain would keep all later writes from
    // running.
    lastWrite = lastWrite.then(() => appendToTelemetryFile(kind, text)).catch(() => undefined);
    return lastWrite as Promise<void>;
  };
  const postJson = (url: string, body: JsonWritable) =>
    client.send({ url, body }).then(
      () => undefined,
      () => undefined,
    );

  async function sendEvent(name: string, params: Record<string, string | number> = {}) {
    if (!cloud) return;
    if (cloud.local) return appendInOrder("event", `${name} ${JSON.stringify(params)}`);
    if (!cloud.analyticsSecret || !cloud.measurementId) return;
    const query = new URLSearchParams({ measurement_id: cloud.measurementId, api_secret: cloud.analyticsSecret });
    const safeParams = Object.entries(params).map(([key, value]) => [
      key,
      typeof value === "string" ? redactSecrets(value) : value,
    ]);
    const events = [{ name, params: Object.fromEntries(safeParams) }];
    await postJson(`https://www.google-analytics.com/mp/collect?${query}`, {
      client_id: await getInstallationId(context).catch(() => "unknown"),
      user_properties: userProperties,
      events,
    });
  }

  return {
    logEvent: sendEvent,
    logScreenView: (name) => sendEvent("screen_view", { screen_name: name }),
    async setUserProperty(name, value) {
      userProperties[name] = { value };
      // With a real project, the property is sent with the next event instead.
      if (cloud?.local) await appendInOrder("property", `${name} ${value}`);
    },
    async addCrashLogLine(text) {
      // Keeps the newest 60 lines: the 61st pushes out the first.
      logLines = [...logLines, redactSecrets(text)].slice(-maxCrashReportLogLines);
    },
    async sendCrashReport(error, stack, reason) {
      if (!cloud) return;
      const message = redactSecrets(
        [stack.includes(error) ? stack : `${error}\n${stack}`, reason, ...logLines].join("\n"),
      );
      // Cleared before the report is sent, so lines added meanwhile belong to the next one. The
      // lines of a report that fails are lost.
      logLines = [];
      if (cloud.local) return appendInOrder("crash", message);
      await postJson(
        `https://clouderrorreporting.googleapis.com/v1beta1/projects/${cloud.projectId}/events:report?key=${cloud.apiKey}`,
        { serviceContext: { service: "kuvo", version: clientConfig.version }, message },
      );
    },
  };
}
