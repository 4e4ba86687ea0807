import { randomBytes, randomUUID } from "node:crypto";
import { readFile, stat } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { replaceFile } from "../../host/files/atomic.ts";
import { SmallStore } from "../../host/files/small_store.ts";
import type { CloudFields } from "../../src/platform/cloud.ts";
import type { CloudDocument } from "./documents.ts";
import { CloudRefusal } from "./refusal.ts";

export const editableFiles = ["remote_config", "realtime"] as const;
export type EditableFile = (typeof editableFiles)[number];

/** What a player stored online: settings by key, and how others may fetch them. */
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
  /** 0: none. */
  faction: number;
}

export interface CloudOptions {
  /** Holds all that the stand-in knows; only the player's own account can read it. */
  folder: string;
  /** The game's player behind an API key; undefined: nobody. */
  playerOf(key: string): KeyOwner | undefined;
  /** What the project's own server writes and players only read: the realtime database's top, and documents by path. */
  told?: { realtime(): Record<string, unknown>; document(path: string): CloudFields | undefined };
  /** How long a token of a user is good. */
  tokenSeconds?: number;
}

const mostWaitingPushes = 100;

/** What the local cloud knows. Everything but the open streams is kept in files. */
export class CloudState {
  readonly options: CloudOptions;
  /** By user id. */
  readonly users: SmallStore<{ refreshToken: string }>;
  /** By path: "players/UID". */
  readonly documents: SmallStore<CloudDocument>;
  /** By player id. */
  readonly backups: SmallStore<Backup>;
  /** Pushes that nobody has fetched yet, by the receiver's token. */
  private readonly _pushes: SmallStore<CloudPush[]>;
  private readonly _secrets: SmallStore<string>;
  private readonly _streams = new Map<string, ServerResponse>();

  constructor(options: CloudOptions) {
    this.options = options;
    const store = <T>(name: string) => new SmallStore<T>(join(options.folder, `cloud_${name}.json`));
    this.users = store("users");
    this.documents = store("documents");
    this.backups = store("backups");
    this._pushes = store("pushes");
    this._secrets = store("secrets");
  }

  /** A random text that is made once. "sender" is the password of whoever sends pushes or edits a file from outside. */
  async secret(name: "tokens" | "sender" | "chat"): Promise<string> {
    const known = (await this._secrets.read()).get(name);
    if (known) return known;
    return this._secrets.change((all) => {
      const made = all.get(name) ?? randomBytes(32).toString("base64url");
      all.set(name, made);
      return made;
    });
  }

  /** "remote_config": texts by key. "realtime": the tree of the realtime database. Edit the files at any time. */
  async file(name: EditableFile): Promise<{ content: Record<string, unknown>; version: number }> {
    const path = join(this.options.folder, `${name}.json`);
    try {
      const { mtimeMs } = await stat(path);
      return { content: JSON.parse(await readFile(path, "utf8")), version: Math.floor(mtimeMs) };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOENT") return { content: {}, version: 0 };
      throw error;
    }
  }
  writeFile(name: EditableFile, content: Record<string, unknown>) {
    return replaceFile(join(this.options.folder, `${name}.json`), JSON.stringify(content, null, 2));
  }

  async registerPush(): Promise<string> {
    const token = randomBytes(24).toString("base64url");
    await this._pushes.change((all) => void all.set(token, []));
    return token;
  }
  async unregisterPush(token: string) {
    await this._pushes.change((all) => void all.delete(token));
    this._streams.get(token)?.end();
  }

  async hasReceiver(token: string): Promise<boolean> {
    return (await this._pushes.read()).has(token);
  }

  /** False: nobody has that token. */
  async push(token: string, message: CloudPush): Promise<boolean> {
    const isKnown = await this._pushes.change((all) => {
      const waiting = all.get(token);
      if (waiting) all.set(token, [...waiting, message].slice(-mostWaitingPushes));
      return waiting !== undefined;
    });
    if (isKnown) await this._flush(token);
    return isKnown;
  }

  /** From now on the pushes for this token go here; those that waited come first. */
  async listen(token: string, response: ServerResponse) {
    if (!(await this._pushes.read()).has(token)) throw new CloudRefusal(404, "UNREGISTERED");
    response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
    this._streams.get(token)?.end();
    this._streams.set(token, response);
    response.on("close", () => {
      if (this._streams.get(token) === response) this._streams.delete(token);
    });
    await this._flush(token);
  }

  private async _flush(token: string) {
    const stream = this._streams.get(token);
    if (!stream) return;
    const waiting = await this._pushes.change((all) => {
      const messages = all.get(token) ?? [];
      if (all.has(token)) all.set(token, []);
      return messages;
    });
    for (const message of waiting) {
      const sent = { from: "local", messageId: randomUUID(), data: {}, ...message };
      stream.write(`data: ${JSON.stringify(sent)}\n\n`);
    }
  }
}
