import type { Cloud } from "../../src/platform/cloud.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { type JsonObject, type JsonWritable, toPlainValue } from "../../src/utils/exact_json.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { addressOf, CloudClient, type CloudConfig, cloudOf } from "../cloud/cloud_client.ts";
import { fromWire, leafPaths, topPaths, toWire, withoutTakenOut } from "../cloud/document_values.ts";
import { bearer, Identity } from "../cloud/identity.ts";
import { LeftBehind } from "../cloud/left_behind.ts";
import type { HostContext } from "../context.ts";
import { KeyedQueue } from "../keyed_queue.ts";

const callLimitMs = 60_000;
const realtimeLimitMs = 4000;

const rootOf = ({ projectId }: CloudConfig) => `projects/${projectId}/databases/(default)/documents`;
const urlOf = (cloud: CloudConfig) =>
  `${cloud.local ? cloud.base : addressOf(cloud, "firestore.googleapis.com")}/v1/${rootOf(cloud)}`;

/**
 * Creates the service for the cloud project, which uses the project's HTTP interfaces. If the cloud is off, every call
 * rejects at once.
 */
export function createCloud(context: HostContext): Cloud {
  const client = new CloudClient(context);
  const identity = new Identity(context, client);
  const documents = new KeyedQueue();
  let leaving: Promise<unknown> = Promise.resolve();

  /** Returns the URL that all documents share, and the full name of this document. */
  const documentAt = (collection: string, id: string) => {
    // A slash would address another document.
    if ([collection, id].some((part) => part === "" || part.includes("/"))) {
      throw new PlatformError("refused", "A document's id is one name without slashes");
    }
    const cloud = cloudOf(context);
    return { url: urlOf(cloud), name: `${rootOf(cloud)}/${collection}/${id}` };
  };
  /** Sends a request as the current user, with the token in a header. */
  const send = (url: string, body: JsonWritable, totalMs?: number) =>
    identity.send((token) => ({ url, body, totalMs, headers: bearer(token) }));
  const leftBehind = new LeftBehind(context, identity, (name, token) => {
    const url = `${urlOf(cloudOf(context))}:commit`;
    return client.send({ url, headers: bearer(token), body: { writes: [{ delete: name }] } });
  });
  const inTurn = <T>(name: string, work: () => Promise<T>) =>
    documents.run(name, async () => {
      // Finishes a pending deletion first. If a sign-out was incomplete, the next player uses the same document, and a
      // later retry would delete their data.
      await leftBehind.finish(name);
      return work();
    });
  const commit = async (url: string, name: string, write: JsonWritable) => {
    await inTurn(name, () => send(`${url}:commit`, { writes: [write] }));
  };
  const clear = () => unawaited(leftBehind.clear(), "former player");
  if (context.config.cloud) clear();

  return {
    async init() {
      cloudOf(context);
      await identity.current();
      clear();
    },
    async currentUser() {
      cloudOf(context);
      await leaving;
      return identity.current();
    },
    async signInAnonymously() {
      cloudOf(context);
      await leaving;
      const user = await identity.signIn();
      clear();
      return user;
    },
    async signOut() {
      cloudOf(context);
      const left = documents.waitForQueued().then(() => identity.signOut());
      leaving = left.catch(() => undefined);
      await left;
    },

    async call(name, data) {
      const { local, base, region, projectId } = cloudOf(context);
      const functions = local ? `${base}/${projectId}/${region}` : `https://${region}-${projectId}.cloudfunctions.net`;
      const sent = { data: (data ?? null) as JsonWritable };
      const reply = await send(`${functions}/${encodeURIComponent(name)}`, sent, callLimitMs);
      return toPlainValue((reply.body as JsonObject).get("result") ?? null);
    },

    async readDocument(collection, id) {
      const { url, name } = documentAt(collection, id);
      const reply = await inTurn(name, () => send(`${url}:batchGet`, { documents: [name] }));
      const [answer] = reply.body as JsonObject[];
      const found = answer?.object("found", undefined);
      return found ? fromWire(found.object("fields", undefined)) : null;
    },
    async writeDocument(collection, id, fields, how) {
      const { url, name } = documentAt(collection, id);
      const update = { name, fields: toWire(how === "entries" ? withoutTakenOut(fields) : fields) };
      if (how === "set") return commit(url, name, { update });
      const fieldPaths = how === "update" ? topPaths(fields) : leafPaths(fields);
      const currentDocument = how === "merge" ? undefined : { exists: true };
      await commit(url, name, { update, updateMask: { fieldPaths }, currentDocument });
    },
    async deleteDocument(collection, id) {
      const { name } = documentAt(collection, id);
      await documents.run(name, () => leftBehind.delete(name));
    },

    async readRealtime(path) {
      const { databaseUrl } = cloudOf(context);
      if (!databaseUrl) throw new PlatformError("notConfigured", "The configuration names no realtime database");
      const place = path.split("/").map(encodeURIComponent).join("/");
      const url = `${databaseUrl.replace(/\/+$/, "")}/${place}.json`;
      // The realtime database only accepts the user's token in the URL.
      const reply = identity.send((token) => ({ method: "GET", url: token ? `${url}?auth=${token}` : url }));
      // The timeout includes the renewal of the token before the request.
      const late = new PlatformError("timeout", "No answer in time");
      return toPlainValue((await withTimeout(reply, realtimeLimitMs, late)).body);
    },
  };
}
