/*
 * Answers the calls of an app to Firebase from local state: anonymous sign-in, documents, push
 * messages, remote config, realtime data and cloud functions. handleCloudRequest normalizes the
 * path, runs the first matching route and turns its return value into JSON, or a thrown CloudError
 * into an error reply. Users, documents, push tokens and secrets live in the shared CloudState,
 * not in this module. Sign-up stores a user and issues a signed token, which the routes for
 * documents, realtime data and functions check through getSignedInUserId; sending pushes and
 * replacing editable files need the sender password instead.
 */
import { createHmac, randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { encodeFields } from "../../host/cloud/document_values.ts";
import { replaceFileOrRetryLater } from "../../host/files/atomic_files.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { CloudError } from "./cloud_error.ts";
import { type CloudPush, type CloudState, editableFileNames } from "./cloud_state.ts";
import { applyWrite, type DocumentWrite } from "./documents.ts";
import { cloudFunctions, getAllUserDocuments } from "./functions.ts";

/**
 * A new remote config version reaches open invalidation streams about this long after the change,
 * at most.
 */
const configCheckIntervalMs = 500;

interface CloudRequestContext {
  state: CloudState;
  request: IncomingMessage;
  response: ServerResponse;
  url: URL;
  /** The variable parts of the path, such as a push token: the groups of the route's pattern. */
  pathParams: string[];
  /**
   * The body is a stream that can be read only once, so a handler calls just one of these two
   * readers, and only one time.
   */
  readBodyText(): Promise<string>;
  /**
   * An empty body counts as {}, so handlers can destructure the result with defaults.
   */
  readBodyJson(): Promise<Record<string, unknown>>;
}

/**
 * The base64url alphabet has no dot, so the dots of a token clearly separate its three parts.
 */
const encodeJsonAsBase64 = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
const createSignature = (text: string, secret: string) => createHmac("sha256", secret).update(text).digest("base64url");

/**
 * Compares in constant time. The length check must come first, because timingSafeEqual throws an
 * error if the lengths differ.
 */
function isEqualSecret(one: string, other: string) {
  const [a, b] = [Buffer.from(one), Buffer.from(other)];
  return a.length === b.length && timingSafeEqual(a, b);
}

/**
 * The claims count in whole seconds, not milliseconds: issued at 1000 with a lifetime of 3600, a
 * token expires at 4600. The lifetime is returned as text, "3600", because the sign-in replies
 * pass it on in that form.
 */
async function createUserTokenAndLifetime(state: CloudState, uid: string, project: string) {
  const lifetimeSeconds = state.options.tokenLifetimeSeconds ?? 3600;
  const now = Math.floor(Date.now() / 1000);
  const claims = {
    iss: `https://securetoken.google.com/${project}`,
    aud: project,
    sub: uid,
    user_id: uid,
    iat: now,
    auth_time: now,
    exp: now + lifetimeSeconds,
    firebase: { identities: {}, sign_in_provider: "anonymous" },
  };
  // The signature covers both encoded parts with the dot between them. getSignedInUserId rebuilds
  // exactly this text, so a change here must be made there, too.
  const unsignedToken = `${encodeJsonAsBase64({ alg: "HS256", typ: "JWT" })}.${encodeJsonAsBase64(claims)}`;
  return {
    token: `${unsignedToken}.${createSignature(unsignedToken, await state.getOrCreateSecret("tokens"))}`,
    seconds: String(lifetimeSeconds),
  };
}

/** Returns the id of the signed-in user, or null without a token. Invalid and expired tokens are refused. */
async function getSignedInUserId({ state, request, url }: CloudRequestContext): Promise<string | null> {
  // The header takes precedence; the query parameter "auth" is read only if there is no bearer
  // token.
  const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? "")?.[1] ?? url.searchParams.get("auth");
  if (!token) return null;
  const [head, claims = "", signature = ""] = token.split(".");
  // Claims are parsed only after their signature matches, so JSON.parse never sees text that
  // wasn't signed with this secret.
  if (isEqualSecret(signature, createSignature(`${head}.${claims}`, await state.getOrCreateSecret("tokens")))) {
    const { sub, exp } = JSON.parse(Buffer.from(claims, "base64url").toString());
    // A valid signature isn't enough: the user must still be stored, so tokens of removed users
    // stop working. If either condition fails, control falls through to the error below.
    if (exp * 1000 > Date.now() && (await state.users.readValues()).has(sub)) return sub;
  }
  throw new CloudError(401, "UNAUTHENTICATED");
}

async function requirePushSenderPassword({ state, request }: CloudRequestContext) {
  const authorization = request.headers.authorization ?? "";
  if (!isEqualSecret(authorization, `Bearer ${await state.getOrCreateSecret("sender")}`))
    throw new CloudError(401, "UNAUTHENTICATED");
}

/**
 * Converts a document's full name to its path, such as "players/UID", and refuses access to other users' documents.
 * Documents outside "players" can be read by all users, but not written.
 */
function getAllowedDocumentPath(name: string, callerUid: string | null, isWrite: boolean): string {
  // Only names with exactly two parts after "documents" match:
  // "projects/p/databases/(default)/documents/players/abc" gives "players" and "abc", while a
  // deeper path is refused with 400.
  const [, collection, id] = /\/documents\/([^/]+)\/([^/]+)$/.exec(name) ?? [];
  if (!collection || !id) throw new CloudError(400, "INVALID_ARGUMENT", "That is no document's name");
  const isAllowed = callerUid !== null && (collection === "players" ? id === callerUid : !isWrite);
  if (!isAllowed) throw new CloudError(403, "PERMISSION_DENIED", "Missing or insufficient permissions.");
  return `${collection}/${id}`;
}

/**
 * Returns undefined if the server has no fields for this path. Such a document isn't stored, so
 * both of its times are simply the time of the read.
 */
function getServerWrittenDocument({ options }: CloudState, path: string, time: string) {
  const fields = options.serverData?.findDocumentFields(path);
  return fields && { fields: encodeFields(fields), createTime: time, updateTime: time };
}

/**
 * Deletes the user documents with this API key whose device no longer receives pushes. An app that had to create a new
 * cloud user can't delete its previous document itself.
 */
async function deleteDevicelessDocumentsOfApiKey(state: CloudState, apiKey: unknown) {
  for (const { path, fields } of await getAllUserDocuments(state)) {
    // Without the check for a missing key, undefined would equal undefined and match documents
    // that have no API key at all.
    if (!apiKey || fields.apiKey !== apiKey || (await state.isPushTokenRegistered(String(fields.token)))) continue;
    await state.documents.updateValues((all) => void all.delete(path));
  }
}

/**
 * The backslashes are doubled because these are strings for the RegExp constructor, not regex
 * literals.
 */
const identityToolkitPathRegexSource = "identitytoolkit\\.googleapis\\.com/v1/accounts";
const remoteConfigPathRegexSource = "firebaseremoteconfig(?:realtime)?\\.googleapis\\.com/v1/projects/[^/]+/namespaces";

/**
 * Order matters, as the first match wins. The last route takes any POST path of three segments,
 * which would include "securetoken.googleapis.com/v1/token", so it must stay behind the specific
 * ones. A handler that returns undefined takes care of the response itself.
 */
const routes: [method: string, path: RegExp, handle: (call: CloudRequestContext) => Promise<unknown>][] = [
  [
    "POST",
    new RegExp(`^${identityToolkitPathRegexSource}:signUp$`),
    async ({ state }) => {
      const uid = randomBytes(21).toString("base64url");
      const refreshToken = randomBytes(48).toString("base64url");
      // The user must be stored before the token is used, since getSignedInUserId looks the user
      // up.
      await state.users.updateValues((all) => void all.set(uid, { refreshToken }));
      const { token, seconds } = await createUserTokenAndLifetime(state, uid, "kuvo-local");
      return { idToken: token, refreshToken, expiresIn: seconds, localId: uid };
    },
  ],
  [
    "POST",
    /^securetoken\.googleapis\.com\/v1\/token$/,
    async ({ state, readBodyText }) => {
      const refreshToken = new URLSearchParams(await readBodyText()).get("refresh_token") ?? "";
      const user = [...(await state.users.readValues())].find(([, known]) =>
        isEqualSecret(known.refreshToken, refreshToken),
      );
      if (!user) throw new CloudError(400, "INVALID_ARGUMENT", "INVALID_REFRESH_TOKEN");
      const { token, seconds } = await createUserTokenAndLifetime(state, user[0], "kuvo-local");
      // The refresh token stays the same, so the app can use it again for the next renewal.
      return {
        id_token: token,
        access_token: token,
        refresh_token: refreshToken,
        expires_in: seconds,
        token_type: "Bearer",
        user_id: user[0],
        project_id: "kuvo-local",
      };
    },
  ],
  [
    "POST",
    /^v1\/projects\/[^/]+\/databases\/\(default\)\/documents:batchGet$/,
    async (call) => {
      const callerUid = await getSignedInUserId(call);
      const { documents = [] } = (await call.readBodyJson()) as { documents?: string[] };
      const all = await call.state.documents.readValues();
      const readTime = new Date().toISOString();
      // Gives one entry per requested name, in the same order. A stored document takes precedence
      // over one from the server's data. A single refused name throws an error and fails the whole
      // batch.
      return documents.map((name) => {
        const foundDocument =
          all.get(getAllowedDocumentPath(name, callerUid, false)) ??
          getServerWrittenDocument(call.state, getAllowedDocumentPath(name, callerUid, false), readTime);
        return foundDocument ? { found: { name, ...foundDocument }, readTime } : { missing: name, readTime };
      });
    },
  ],
  [
    "POST",
    /^v1\/projects\/[^/]+\/databases\/\(default\)\/documents:commit$/,
    async (call) => {
      const callerUid = await getSignedInUserId(call);
      const { writes = [] } = (await call.readBodyJson()) as { writes?: DocumentWrite[] };
      // Checks the paths of all writes before anything changes. A write with neither name becomes
      // "", which is refused as invalid.
      const documentPaths = writes.map((write) =>
        getAllowedDocumentPath(write.update?.name ?? write.delete ?? "", callerUid, true),
      );
      const updateTime = new Date().toISOString();
      const previousDocuments = await call.state.documents.readValues();
      // Picks the deleted documents before the update, because their API keys are needed
      // afterwards. Deletions of documents that don't exist yield [], which flatMap drops.
      const deletedDocuments = writes.flatMap((write, i) =>
        write.delete ? (previousDocuments.get(documentPaths[i]!) ?? []) : [],
      );
      await call.state.documents.updateValues((all) => {
        // Applies the writes in order to a copy, so a later write sees the result of an earlier
        // one.
        const newDocuments = new Map(all);
        for (const [i, write] of writes.entries()) applyWrite(newDocuments, documentPaths[i]!, write, updateTime);
        // Replaces all documents at once. An invalid write has already thrown an error, so either all writes are
        // applied or none.
        all.clear();
        for (const [path, document] of newDocuments) all.set(path, document);
      });
      for (const { fields } of deletedDocuments)
        await deleteDevicelessDocumentsOfApiKey(call.state, fields.apiKey?.stringValue);
      return { writeResults: writes.map(() => ({ updateTime })), commitTime: updateTime };
    },
  ],
  [
    "POST",
    /^v1\/projects\/[^/]+\/messages:send$/,
    async (call) => {
      await requirePushSenderPassword(call);
      const { message } = (await call.readBodyJson()) as { message?: CloudPush & { token?: string } };
      // Separates the address from the content: the token selects the device, and only the rest is
      // passed on as the push.
      const { token = "", ...push } = message ?? {};
      if (Object.values(push.data ?? {}).some((value) => typeof value !== "string")) {
        throw new CloudError(400, "INVALID_ARGUMENT", "All values of a push's data are texts");
      }
      if (!(await call.state.sendPush(token, push))) throw new CloudError(404, "UNREGISTERED");
      return { name: `projects/kuvo-local/messages/${randomUUID()}` };
    },
  ],
  ["POST", /^push\/register$/, async ({ state }) => ({ token: await state.createPushToken() })],
  [
    "DELETE",
    /^push\/([\w-]+)$/,
    async ({ state, pathParams }) => {
      await state.deletePushToken(pathParams[0]!);
      return {};
    },
  ],
  [
    "GET",
    /^push\/stream\/([\w-]+)$/,
    async ({ state, request, response, pathParams }) => {
      await state.streamPushes(pathParams[0]!, response);
      await saveServerAccessForPushCommand(state, request, pathParams[0]!);
    },
  ],
  [
    "POST",
    /^firebaseinstallations\.googleapis\.com\/v1\/projects\/[^/]+\/installations$/,
    async ({ readBodyJson }) => {
      // Returns the app's own installation id with random tokens, neither of which is stored.
      const { fid } = await readBodyJson();
      const authToken = { token: randomBytes(24).toString("base64url"), expiresIn: "604800s" };
      return { fid, refreshToken: randomBytes(24).toString("base64url"), authToken };
    },
  ],
  [
    "POST",
    new RegExp(`^${remoteConfigPathRegexSource}/firebase:fetch$`),
    async ({ state, request, response }) => {
      const { content, version } = await state.readEditableFile("remote_config");
      const etag = `etag-${version}`;
      // The version alone makes up the etag, so an app that already has this version gets 304
      // without a body. `void` makes the handler return undefined, which prevents a second
      // response.
      if (request.headers["if-none-match"] === etag) return void response.writeHead(304, { etag }).end();
      response.setHeader("etag", etag);
      if (version === 0) return { state: "NO_TEMPLATE" };
      // Values are sent as texts, so true becomes "true" and 5 becomes "5".
      const entries = Object.fromEntries(Object.entries(content).map(([key, value]) => [key, String(value)]));
      return { entries, state: "UPDATE", templateVersion: String(version) };
    },
  ],
  [
    "POST",
    new RegExp(`^${remoteConfigPathRegexSource}/firebase:streamFetchInvalidations$`),
    async ({ state, response, readBodyJson }) => {
      let reportedVersion = Number((await readBodyJson()).lastKnownVersionNumber) || 0;
      // Opens a JSON array that is never closed; each new version adds an element with a comma, as
      // in [{"latestTemplateVersionNumber":"3"},
      response.writeHead(200, { "content-type": "application/json" }).write("[");
      const checkVersion = async () => {
        // A failed read counts as an unchanged version. The stream goes on, and the timer's
        // unawaited call causes no unhandled rejection.
        const { version } = await state.readEditableFile("remote_config").catch(() => ({ version: reportedVersion }));
        if (version === reportedVersion) return;
        reportedVersion = version;
        response.write(`${JSON.stringify({ latestTemplateVersionNumber: String(version) })},`);
      };
      // Checks at once, so an app that reports an outdated version needn't wait for the first
      // interval.
      await checkVersion();
      // The timer is detached with unref, so an open stream's checks don't keep the process
      // running.
      const checkTimer = setInterval(() => void checkVersion(), configCheckIntervalMs).unref();
      response.on("close", () => clearInterval(checkTimer));
    },
  ],
  [
    "PUT",
    /^control\/(\w+)$/,
    async (call) => {
      await requirePushSenderPassword(call);
      const name = editableFileNames.find((file) => file === call.pathParams[0]);
      if (!name) throw new CloudError(404, "NOT_FOUND");
      await call.state.writeEditableFile(name, await call.readBodyJson());
      return {};
    },
  ],
  [
    "GET",
    /^(.+)\.json$/,
    async (call) => {
      if ((await getSignedInUserId(call)) === null) throw new CloudError(401, "UNAUTHENTICATED");
      const { content } = await call.state.readEditableFile("realtime");
      // Merges only the top level: {a: {x: 1}} from the server and {a: {y: 2}} from the file give
      // {a: {y: 2}}.
      let value: unknown = { ...call.state.options.serverData?.getRealtimeDatabase(), ...content };
      for (const key of call.pathParams[0]!.split("/")) {
        // Follows the path key by key: for {a: {b: 5}}, "a/b.json" gives 5. A missing key gives
        // null, which stays null for the remaining keys. Object.hasOwn keeps out inherited names
        // such as "constructor".
        value = typeof value === "object" && value && Object.hasOwn(value, key) ? (value as never)[key] : null;
      }
      return value;
    },
  ],
  [
    "POST",
    /^[^/]+\/[^/]+\/([^/]+)$/,
    async (call) => {
      const name = call.pathParams[0]!;
      // Looks up own properties only, so a name such as "toString" gives 404 instead of an
      // inherited method.
      const cloudFunction = Object.hasOwn(cloudFunctions, name) ? cloudFunctions[name] : undefined;
      if (!cloudFunction) throw new CloudError(404, "NOT_FOUND");
      const { data = null } = await call.readBodyJson();
      // callerUid is null for calls without a token; whether that is allowed is up to the cloud
      // function.
      return {
        result: await cloudFunction(data as never, { state: call.state, callerUid: await getSignedInUserId(call) }),
      };
    },
  ],
];

/** Stores this server's address and the push token, for the command that sends pushes by hand. */
async function saveServerAccessForPushCommand(state: CloudState, request: IncomingMessage, token: string) {
  const senderAddress = { port: request.socket.localPort, host: request.headers.host, token };
  // Each newly opened push stream overwrites this file, so it names the device that connected
  // last.
  await replaceFileOrRetryLater(
    join(state.options.folder, "cloud_sender.json"),
    JSON.stringify({ ...senderAddress, password: await state.getOrCreateSecret("sender") }),
  );
}

async function readWholeBodyText(request: IncomingMessage): Promise<string> {
  // Joins the bytes before decoding, because a UTF-8 character may be split between two chunks.
  const chunks: Buffer[] = [];
  for await (const part of request) chunks.push(part);
  return Buffer.concat(chunks).toString("utf8");
}

/** Handles a request to any of the cloud's services, told apart by the path. The path may begin with "/cloud". */
export async function handleCloudRequest(request: IncomingMessage, response: ServerResponse, state: CloudState) {
  try {
    const url = new URL(request.url ?? "/", "http://cloud");
    // Decodes first, since routes contain a literal "(default)":
    // "/cloud/v1/projects/p/databases/%28default%29/documents:commit" becomes
    // "v1/projects/p/databases/(default)/documents:commit".
    const path = decodeURIComponent(url.pathname).replace(/^\/(cloud\/)?/, "");
    for (const [method, pattern, handle] of routes) {
      const pathMatch = method === request.method ? pattern.exec(path) : null;
      if (!pathMatch) continue;
      const readBodyText = () => readWholeBodyText(request);
      const readBodyJson = async () => JSON.parse((await readBodyText()) || "{}");
      const reply = await handle({
        state,
        request,
        response,
        url,
        pathParams: pathMatch.slice(1),
        readBodyText,
        readBodyJson,
      });
      // Compares with undefined, not with any falsy value: the realtime route may return null,
      // which must be sent as JSON.
      if (reply === undefined) return;
      response.setHeader("content-type", "application/json");
      response.end(JSON.stringify(reply));
      return;
    }
    throw new CloudError(404, "NOT_FOUND");
  } catch (error) {
    // Other errors, such as a SyntaxError from malformed JSON, become a plain 500; their details
    // go only to the log.
    const cloudError = error instanceof CloudError ? error : new CloudError(500, "INTERNAL");
    if (cloudError !== error) log(`cloud stand-in: ${errorText(error)}`, "sandbox");
    // Once headers are sent, as in a stream, the status can't change anymore. Cutting the
    // connection is the remaining way to signal the failure.
    if (response.headersSent) return void response.destroy();
    const { httpStatus, errorName, message } = cloudError;
    response.writeHead(httpStatus, { "content-type": "application/json" });
    const errorResponse = { error: { code: httpStatus, status: errorName, message } };
    // A successful batchGet reply is an array, so its error is wrapped in one, too.
    response.end(JSON.stringify(request.url?.endsWith(":batchGet") ? [errorResponse] : errorResponse));
  }
}
