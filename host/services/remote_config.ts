import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { RemoteConfig } from "../../src/platform/cloud.ts";
import { clock } from "../../src/utils/clock.ts";
import { type JsonObject, readJson } from "../../src/utils/exact_json.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { CloudHttpClient, getCloudConfigOrThrow, getCloudServiceUrl } from "../cloud/cloud_client.ts";
import { registerStoredOrNewInstallation, sdkVersion } from "../cloud/installation.ts";
import type { HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";

/** The newest known configuration of one cloud project, as stored on disk. */
interface StoredConfig {
  values: Record<string, string>;
  etag: string;
  version: string;
  fetchedAt: number;
}

const emptyConfig: StoredConfig = { values: {}, etag: "*", version: "0", fetchedAt: 0 };

/**
 * Creates the service for remote configuration: texts that the cloud project's owner can change at any time. After the
 * first use, changes arrive automatically.
 */
export function createRemoteConfigService(context: HostContext): RemoteConfig {
  const client = new CloudHttpClient(context);
  const configStore = new JsonFileStore<StoredConfig>(join(context.folder, "host", "remote_config.json"));
  const shutdownController = new AbortController();
  context.onShutdown(() => shutdownController.abort());
  let installation: Awaited<ReturnType<typeof registerStoredOrNewInstallation>> | undefined;
  let isListening = false;
  let pendingFetch: Promise<StoredConfig> | undefined;

  const readStoredConfig = async () =>
    (await configStore.readValues()).get(getCloudConfigOrThrow(context).projectId) ?? emptyConfig;

  async function getInstallation() {
    if (!installation || Date.now() >= installation.validUntil)
      installation = await registerStoredOrNewInstallation(context, client);
    return installation;
  }

  const getNamespaceUrl = (host: string) => {
    const cloud = getCloudConfigOrThrow(context);
    return `${getCloudServiceUrl(cloud, host)}/v1/projects/${cloud.projectId}/namespaces/firebase`;
  };

  async function fetchConfig(): Promise<StoredConfig> {
    const cloud = getCloudConfigOrThrow(context);
    const { fid, token } = await getInstallation();
    const storedConfig = await readStoredConfig();
    const { status, headers, parsedBody } = await client.send({
      url: `${getNamespaceUrl("firebaseremoteconfig.googleapis.com")}:fetch?key=${cloud.apiKey}`,
      headers: { "if-none-match": storedConfig.etag },
      body: {
        app_id: cloud.appId,
        app_instance_id: fid,
        app_instance_id_token: token,
        language_code: "en-US",
        sdk_version: "12.19.0",
      },
    });
    let newConfig: StoredConfig = { ...storedConfig, fetchedAt: clock.now() };
    const responseBody = status === 304 ? undefined : (parsedBody as JsonObject);
    const templateState = responseBody?.text("state", "UPDATE") ?? "NO_CHANGE";
    if (responseBody && templateState !== "NO_CHANGE") {
      // In any other state, the project has no configuration. Without values, the app's defaults apply.
      const entries = templateState === "UPDATE" ? [...(responseBody.object("entries", undefined) ?? [])] : [];
      newConfig = {
        values: Object.fromEntries(entries.map(([key, value]) => [key, String(value)])),
        etag: headers.etag ?? "*",
        version: responseBody.text("templateVersion", "0"),
        fetchedAt: clock.now(),
      };
    }
    await configStore.updateValues((all) => void all.set(cloud.projectId, newConfig));
    if (JSON.stringify(newConfig.values) !== JSON.stringify(storedConfig.values))
      context.emitToHostAndClient("remoteConfig", newConfig.values);
    return newConfig;
  }

  const joinOrStartFetch = () => {
    pendingFetch ??= fetchConfig().finally(() => {
      pendingFetch = undefined;
    });
    return pendingFetch;
  };

  /** Keeps a connection open on which the server announces new versions of the configuration, and loads each one. */
  async function listenForVersions() {
    let text = "";
    const createStreamRequest = async () => {
      const cloud = getCloudConfigOrThrow(context);
      const { fid, token } = await getInstallation();
      text = "";
      return {
        method: "POST" as const,
        url: `${getNamespaceUrl("firebaseremoteconfigrealtime.googleapis.com")}:streamFetchInvalidations?key=${cloud.apiKey}`,
        headers: { "x-goog-api-key": cloud.apiKey, "x-goog-firebase-installations-auth": token },
        body: {
          project: cloud.projectId,
          namespace: "firebase",
          appId: cloud.appId,
          sdkVersion,
          appInstanceId: fid,
          lastKnownVersionNumber: (await readStoredConfig()).version,
        },
      };
    };
    const handleData = (chunk: string) => {
      text += chunk;
      for (let end = text.indexOf("}"); end >= 0; end = text.indexOf("}")) {
        const message = readJson(text.slice(text.indexOf("{"), end + 1)) as JsonObject;
        text = text.slice(end + 1);
        const version = message.text("latestTemplateVersionNumber", "");
        if (version) unawaited(fetchVersion(Number(version)), "remote configuration");
      }
    };
    await client.keepStreamOpen(createStreamRequest, shutdownController.signal, handleData);
  }

  /**
   * Loads the values again until they have this version, which some servers get only seconds after its announcement.
   */
  async function fetchVersion(version: number) {
    // The app may have loaded this version already while the connection was being opened.
    if (Number((await readStoredConfig()).version) === version) return;
    for (let attempt = 0; attempt < 4 && !shutdownController.signal.aborted; attempt++) {
      if (attempt > 0) await setTimeout(attempt * 2000, undefined, { ref: false });
      if (Number((await joinOrStartFetch()).version) >= version) return;
    }
  }

  const ensureListening = () => {
    if (isListening) return;
    isListening = true;
    const end = () => {
      isListening = false;
    };
    unawaited(listenForVersions().finally(end), "remote configuration");
  };

  return {
    async getValuesNoOlderThanSeconds(minimumAgeSeconds) {
      getCloudConfigOrThrow(context);
      ensureListening();
      const { fetchedAt, values } = await readStoredConfig();
      return clock.getMsSince(fetchedAt) < minimumAgeSeconds * 1000 ? values : (await joinOrStartFetch()).values;
    },
    async getValues() {
      return (await readStoredConfig()).values;
    },
  };
}
