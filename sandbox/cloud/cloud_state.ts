import { randomBytes, randomUUID } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { replaceFileOrRetryLater } from "../../host/files/atomic_files.ts";
import { JsonFileStore } from "../../host/files/json_file_store.ts";
import type { CloudFields } from "../../src/platform/cloud.ts";
import { CloudError } from "./cloud_error.ts";
import type { CloudDocument } from "./documents.ts";

export const editableFileNames = ["remote_config", "realtime"] as const;
export type EditableFileName = (typeof editableFileNames)[number];

/** A player's online backup: settings by key, and which of them others may load. */
export interface Backup {
  prefs: Record<string, unknown>;
  share: { ownShareEnabled: boolean; ownSharePassword: string; ownSharePrefs: string[] };
}

export interface CloudPush {
  data?: Record<string, string>;
  notification?: { title?: string; body?: string };
}

export interface KeyOwner {
  id: number;
  name: string;
  /** The faction's id; 0 for none. */
  faction: number;
}

export interface CloudOptions {
  /** The folder for the cloud's data, which only the current user of the computer can read. */
  folder: string;
  /** Returns the player who owns an API key, or undefined if it is unknown. */
  findKeyOwner(key: string): KeyOwner | undefined;
  /** Data that only the server writes: the top level of the realtime database, and documents by path. */
  serverData?: {
    getRealtimeDatabase(): Record<string, unknown>;
    findDocumentFields(path: string): CloudFields | undefined;
  };
  /** Lifetime of a user's access token in seconds; an hour if absent. */
  tokenLifetimeSeconds?: number;
}

const maxWaitingPushes = 100;

/** The local cloud's data. Everything except the open push connections is stored in files. */
export class CloudState {
  readonly options: CloudOptions;
  /** The cloud's users by user id. */
  readonly users: JsonFileStore<{ refreshToken: string }>;
  /** The document database, by path. "players/UID" is the document of a cloud user, with their alert settings. */
  readonly documents: JsonFileStore<CloudDocument>;
  /** Online backups by player id. */
  readonly backups: JsonFileStore<Backup>;
  /** Undelivered pushes of each registered push token. */
  private readonly _waitingPushesByToken: JsonFileStore<CloudPush[]>;
  private readonly _secrets: JsonFileStore<string>;
  private readonly _openStreams = new Map<string, ServerResponse>();

  constructor(options: CloudOptions) {
    this.options = options;
    const createStore = <T>(name: string) => new JsonFileStore<T>(join(options.folder, `cloud_${name}.json`));
    this.users = createStore("users");
    this.documents = createStore("documents");
    this.backups = createStore("backups");
    this._waitingPushesByToken = createStore("pushes");
    this._secrets = createStore("secrets");
  }

  /**
   * Returns a secret, which is created at random when first requested and then stays the same. "tokens" signs access
   * tokens, "sender" is the password for sending pushes and editing files over HTTP, "chat" the chat service's API
   * token.
   */
  async getOrCreateSecret(name: "tokens" | "sender" | "chat"): Promise<string> {
    const storedSecret = (await this._secrets.readValues()).get(name);
    if (storedSecret) return storedSecret;
    return this._secrets.updateValues((all) => {
      const newSecret = all.get(name) ?? randomBytes(32).toString("base64url");
      all.set(name, newSecret);
      return newSecret;
    });
  }

  /**
   * Reads "remote_config" (texts by key) or "realtime" (top-level entries of the realtime database, which replace the
   * game's own). The version is the time of the file's last change; 0 if the file doesn't exist.
   */
  async readEditableFile(name: EditableFileName): Promise<{ content: Record<string, unknown>; version: number }> {
    const filePath = join(this.options.folder, `${name}.json`);
    try {
      const { mtimeMs } = await stat(filePath);
      return { content: JSON.parse(await readFile(filePath, "utf8")), version: Math.floor(mtimeMs) };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return { content: {}, version: 0 };
      throw error;
    }
  }
  writeEditableFile(name: EditableFileName, content: Record<string, unknown>) {
    return replaceFileOrRetryLater(join(this.options.folder, `${name}.json`), JSON.stringify(content, null, 2));
  }

  async createPushToken(): Promise<string> {
    const token = randomBytes(24).toString("base64url");
    await this._waitingPushesByToken.updateValues((all) => void all.set(token, []));
    return token;
  }
  async deletePushToken(token: string) {
    await this._waitingPushesByToken.updateValues((all) => void all.delete(token));
    this._openStreams.get(token)?.end();
  }

  async isPushTokenRegistered(token: string): Promise<boolean> {
    return (await this._waitingPushesByToken.readValues()).has(token);
  }

  /** Sends a push, or keeps it until the device connects. Returns false if the token isn't registered. */
  async sendPush(token: string, message: CloudPush): Promise<boolean> {
    const isKnownToken = await this._waitingPushesByToken.updateValues((all) => {
      const waitingPushes = all.get(token);
      if (waitingPushes) all.set(token, [...waitingPushes, message].slice(-maxWaitingPushes));
      return waitingPushes !== undefined;
    });
    if (isKnownToken) await this._sendWaitingPushes(token);
    return isKnownToken;
  }

  /** Sends all pushes for this token to the response from now on, starting with undelivered ones. */
  async streamPushes(token: string, response: ServerResponse) {
    if (!(await this._waitingPushesByToken.readValues()).has(token)) throw new CloudError(404, "UNREGISTERED");
    response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
    this._openStreams.get(token)?.end();
    this._openStreams.set(token, response);
    response.on("close", () => {
      if (this._openStreams.get(token) === response) this._openStreams.delete(token);
    });
    await this._sendWaitingPushes(token);
  }

  private async _sendWaitingPushes(token: string) {
    const stream = this._openStreams.get(token);
    if (!stream) return;
    const waitingPushes = await this._waitingPushesByToken.updateValues((all) => {
      const messages = all.get(token) ?? [];
      if (all.has(token)) all.set(token, []);
      return messages;
    });
    for (const message of waitingPushes) {
      const sentData = { from: "local", messageId: randomUUID(), data: {}, ...message };
      stream.write(`data: ${JSON.stringify(sentData)}\n\n`);
    }
  }
}
