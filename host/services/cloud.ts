/*
 * Implements sign-in, cloud functions, documents and the realtime database as HTTP requests that
 * carry the current user's token. Reads and writes of a document run one after another in a queue
 * keyed by its full name, after any pending deletion of it. A sign-out waits for the queues of all
 * documents, and a later sign-in or question for the current user waits for that sign-out. Pending
 * deletions are retried on creation, on `init` and after a sign-in.
 */
import type { Cloud } from "../../src/platform/cloud.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { type JsonObject, type JsonWritable, toPlainValue } from "../../src/utils/exact_json.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { type CloudConfig, CloudHttpClient, getCloudConfigOrThrow, getCloudServiceUrl } from "../cloud/cloud_client.ts";
import { CloudIdentity, createAuthorizationHeaders } from "../cloud/cloud_identity.ts";
import { decodeFields, encodeFields, getLeafFieldPaths, omitNullsInTopLevelMaps } from "../cloud/document_values.ts";
import { PendingDocumentDeletions } from "../cloud/pending_deletions.ts";
import type { HostContext } from "../context.ts";
import { KeyedQueue } from "../keyed_queue.ts";

const cloudFunctionTimeoutMs = 60_000;
const realtimeReadTimeoutMs = 4000;

/**
 * The result is the start of each document's full name, which serves both in requests and as the
 * key of the queue.
 */
const getDocumentsPath = ({ projectId }: CloudConfig) => `projects/${projectId}/databases/(default)/documents`;
const getDocumentsUrl = (cloud: CloudConfig) =>
  `${cloud.local ? cloud.base : getCloudServiceUrl(cloud, "firestore.googleapis.com")}/v1/${getDocumentsPath(cloud)}`;

/**
 * Creates the service for the cloud project, which uses the project's HTTP interfaces. If the cloud is off, every call
 * rejects at once.
 */
export function createCloudService(context: HostContext): Cloud {
  const client = new CloudHttpClient(context);
  const identity = new CloudIdentity(context, client);
  const documentQueue = new KeyedQueue();
  // Never rejects, so that a failed sign-out doesn't block the calls that wait for it.
  let pendingSignOut: Promise<unknown> = Promise.resolve();

  /** Returns the URL that all documents share, and the full name of this document. */
  const locateDocument = (collection: string, id: string) => {
    // Refuses slashes, which would address another document.
    if ([collection, id].some((part) => part === "" || part.includes("/"))) {
      throw new PlatformError("refused", "A document's id is one name without slashes");
    }
    const cloud = getCloudConfigOrThrow(context);
    return { url: getDocumentsUrl(cloud), name: `${getDocumentsPath(cloud)}/${collection}/${id}` };
  };
  /** Sends a request as the current user, with the token in a header. */
  const sendAsUser = (url: string, body: JsonWritable, timeoutMs?: number) =>
    identity.sendWithUserToken((token) => ({ url, body, timeoutMs, headers: createAuthorizationHeaders(token) }));
  // Sends with the token that it is given, not through `sendAsUser`, because the document may
  // belong to a user who has signed out since.
  const pendingDeletions = new PendingDocumentDeletions(context, identity, (name, token) => {
    const url = `${getDocumentsUrl(getCloudConfigOrThrow(context))}:commit`;
    return client.send({ url, headers: createAuthorizationHeaders(token), body: { writes: [{ delete: name }] } });
  });
  // If the pending deletion fails, `work` doesn't run and the caller gets that error.
  const enqueueDocumentTask = <T>(name: string, work: () => Promise<T>) =>
    documentQueue.runTask(name, async () => {
      // Finishes a pending deletion first. If a sign-out was incomplete, the next player uses the same document, and a
      // later retry would delete their data.
      await pendingDeletions.deleteIfPending(name);
      return work();
    });
  const retryDeletions = () => unawaited(pendingDeletions.retryAll(), "former player");
  // Without a configuration there is no server to send deletions to, so nothing is started.
  if (context.config.cloud) retryDeletions();

  return {
    async init() {
      getCloudConfigOrThrow(context);
      await identity.getCurrentUser();
      retryDeletions();
    },
    async getCurrentUser() {
      getCloudConfigOrThrow(context);
      await pendingSignOut;
      return identity.getCurrentUser();
    },
    async signInAnonymously() {
      getCloudConfigOrThrow(context);
      await pendingSignOut;
      const user = await identity.signInAnonymously();
      retryDeletions();
      return user;
    },
    async signOut() {
      getCloudConfigOrThrow(context);
      // Queued operations still need the user's token, so the identity is cleared only after them.
      const signOut = documentQueue.waitForTasksOfAllKeys().then(() => identity.signOut());
      // Set before the first `await`, so that even a call made right after `signOut()` waits for
      // it. The caller of `signOut` still gets an error, through the promise awaited below.
      pendingSignOut = signOut.catch(() => undefined);
      await signOut;
    },

    async callFunction(name, data) {
      const { local, base, region, projectId } = getCloudConfigOrThrow(context);
      const functionsUrl = local
        ? `${base}/${projectId}/${region}`
        : `https://${region}-${projectId}.cloudfunctions.net`;
      // JSON drops a key whose value is undefined, so missing data is sent as null.
      const requestBody = { data: (data ?? null) as JsonWritable };
      const reply = await sendAsUser(
        `${functionsUrl}/${encodeURIComponent(name)}`,
        requestBody,
        cloudFunctionTimeoutMs,
      );
      return toPlainValue((reply.parsedBody as JsonObject).get("result") ?? null);
    },

    async readDocument(collection, id) {
      const { url, name } = locateDocument(collection, id);
      const reply = await enqueueDocumentTask(name, () => sendAsUser(`${url}:batchGet`, { documents: [name] }));
      // One name was asked for, so only the first result counts. A document that doesn't exist has
      // no "found" entry and gives null.
      const [documentResult] = reply.parsedBody as JsonObject[];
      const document = documentResult?.object("found", undefined);
      return document ? decodeFields(document.object("fields", undefined)) : null;
    },
    async writeDocument(collection, id, fields, mode) {
      const { url, name } = locateDocument(collection, id);
      // The mask is built from all given fields, but the values leave out nulls inside top-level
      // maps. A path in the mask without a value deletes that field: `{ restocks: { d: null } }`
      // removes `d` and leaves the other keys alone. In "update" mode, the condition makes the
      // server refuse a missing document.
      const write = {
        update: { name, fields: encodeFields(omitNullsInTopLevelMaps(fields)) },
        updateMask: { fieldPaths: getLeafFieldPaths(fields) },
        currentDocument: mode === "merge" ? undefined : { exists: true },
      };
      await enqueueDocumentTask(name, () => sendAsUser(`${url}:commit`, { writes: [write] }));
    },
    async deleteDocument(collection, id) {
      const { name } = locateDocument(collection, id);
      // Uses the queue directly, as `enqueueDocumentTask` would first finish a pending deletion of
      // the same document and then delete it again.
      await documentQueue.runTask(name, () => pendingDeletions.delete(name));
    },

    async readRealtimeValue(path) {
      const { databaseUrl } = getCloudConfigOrThrow(context);
      if (!databaseUrl) throw new PlatformError("notConfigured", "The configuration names no realtime database");
      // Encodes each part by itself, so that the slashes still separate levels: "a b/c" becomes
      // "a%20b/c".
      const encodedPath = path.split("/").map(encodeURIComponent).join("/");
      const url = `${databaseUrl.replace(/\/+$/, "")}/${encodedPath}.json`;
      // Sends the user's token in the URL, as the realtime database accepts it only there.
      const reply = identity.sendWithUserToken((token) => ({
        method: "GET",
        url: token ? `${url}?auth=${token}` : url,
      }));
      // The timeout includes the renewal of the token before the request.
      const timeoutError = new PlatformError("timeout", "No answer in time");
      return toPlainValue((await withTimeout(reply, realtimeReadTimeoutMs, timeoutError)).parsedBody);
    },
  };
}
