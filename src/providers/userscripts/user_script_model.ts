import { makeAutoObservable } from "mobx";
import { decodeReplyText } from "../../platform/http.ts";
import { platform } from "../../platform/platform.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../services/secure_address.ts";
import {
  boolOrUndefined,
  intOrUndefined,
  type JsonObject,
  type JsonWritable,
  listOrUndefined,
  textOrUndefined,
} from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { exampleScriptURLs } from "./example_scripts.ts";
import { shouldRunOnUrl } from "./match_pattern.ts";
import { parseHeader, type ScriptHeader, tryParseHeader } from "./script_header.ts";
import { isNewerVersion } from "./version_model.ts";

/** When a script runs: "start" means before the web page's own scripts, "end" after the web page has loaded. */
export type UserScriptTime = "start" | "end";

const updateStatuses = ["upToDate", "updateAvailable", "localModified", "noRemote", "error", "updating"] as const;
export type UserScriptUpdateStatus = (typeof updateStatuses)[number];

/** Placeholder in a script's source code for a game API key. */
export const apiKeyPlaceholder = "###KUVO-APIKEY###";

interface UserScriptFields {
  enabled: boolean;
  matches: string[];
  name: string;
  version: string;
  edited: boolean;
  source: string;
  url: string | null;
  updateStatus: UserScriptUpdateStatus;
  isExample: boolean;
  time: UserScriptTime;
  customApiKey: string;
  /** Whether the source code contains the placeholder for an API key. */
  customApiKeyCandidate: boolean;
  grants: string[];
  requires: string[];
}

/** Values for a new script, which take precedence over those in its header. */
export interface NewScriptOptions {
  name?: string;
  source?: string;
  time?: UserScriptTime;
  url?: string;
  updateStatus?: UserScriptUpdateStatus;
  isExample?: boolean;
  manuallyEdited?: boolean;
  customApiKey?: string;
  /** Whether the source code contains the placeholder for an API key. */
  customApiKeyCandidate?: boolean;
}

export type UpdatedScriptFields = Pick<
  UserScriptFields,
  "source" | "name" | "time" | "matches" | "edited" | "customApiKey" | "customApiKeyCandidate" | "updateStatus"
> & { url?: string };

export interface ScriptFetchResult {
  /** "Success", or why the script couldn't be loaded, for the user. */
  message: string;
  script: UserScriptModel | null;
  success: boolean;
}

const fetchTimeoutMs = 15_000;

const getInjectionTime = (header?: Partial<ScriptHeader>): UserScriptTime =>
  header?.injectionTime === "document-start" ? "start" : "end";

/**
 * Returns whether scripts may be loaded from a URL. Only https is safe, because scripts run with the user's login. The
 * one exception is http for addresses in the app's own configuration.
 */
export function isSafeScriptUrl(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol } = new URL(url);
  return protocol === "https:" || (protocol === "http:" && toHttpsUnlessConfiguredAsHttp(url) === url);
}

async function fetchScriptResponse(url: string) {
  if (!isSafeScriptUrl(url)) throw new Error("Scripts are loaded from https addresses only");
  const reply = await platform().http.request({
    url,
    timeoutMs: fetchTimeoutMs,
    isFromWebPage: true,
    refusesInsecureRedirects: true,
  });
  return { status: reply.status, text: decodeReplyText(reply) };
}

/** One of the user's userscripts, with its settings and the result of the last check for updates. */
export class UserScriptModel implements UserScriptFields {
  enabled: boolean;
  matches: string[];
  /** Unique among the user's scripts, ignoring case. */
  name: string;
  version: string;
  /** Whether the user has changed the script's source code or name. An update from the script's URL resets this. */
  edited: boolean;
  /** The source code, including the header. */
  source: string;
  /** URL from which newer versions are loaded, or null if there is none. */
  url: string | null;
  updateStatus: UserScriptUpdateStatus;
  isExample: boolean;
  time: UserScriptTime;
  /** API key for this script only. If empty, the app's key is used. */
  customApiKey: string;
  /** Whether the source code contains the placeholder for an API key. */
  customApiKeyCandidate: boolean;
  grants: string[];
  requires: string[];
  /** The status before the running check for updates. Stored instead of "updating", because the app may close first. */
  private _statusBeforeCheck: UserScriptUpdateStatus = "error";

  constructor(fields: UserScriptFields) {
    this.enabled = fields.enabled;
    this.matches = fields.matches;
    this.name = fields.name;
    this.version = fields.version;
    this.edited = fields.edited;
    this.source = fields.source;
    this.url = fields.url;
    this.updateStatus = fields.updateStatus;
    this.isExample = fields.isExample;
    this.time = fields.time;
    this.customApiKey = fields.customApiKey;
    this.customApiKeyCandidate = fields.customApiKeyCandidate;
    this.grants = fields.grants;
    this.requires = fields.requires;
    makeAutoObservable(this);
  }

  static parseHeader = parseHeader;
  static isNewerVersion = isNewerVersion;
  static tryGetMatches = (source: string) => tryParseHeader(source)?.matches ?? ["*"];
  static tryGetUrl = (source: string) => tryParseHeader(source)?.downloadURL ?? null;
  static tryGetVersion = (source: string) => tryParseHeader(source)?.version ?? null;
  /** Reads from the header when the script runs; "end" without a header. */
  static readInjectionTime = (source: string) => getInjectionTime(tryParseHeader(source));

  /** Creates a script from its parsed header. Throws if the header has no name or no source code. */
  static fromMetaMap(header: Partial<ScriptHeader>, options: NewScriptOptions = {}): UserScriptModel {
    if (header.name == null) throw new Error("No script name found in userscript");
    if (header.source == null) throw new Error("No script source found in userscript");
    return new UserScriptModel({
      enabled: true,
      matches: header.matches ?? ["*"],
      name: options.name ?? header.name,
      version: header.version ?? "0.0.0",
      edited: options.manuallyEdited ?? false,
      source: options.source ?? header.source,
      url: options.url ?? header.downloadURL ?? null,
      updateStatus: options.updateStatus ?? "noRemote",
      isExample: options.isExample ?? false,
      time: options.time ?? getInjectionTime(header),
      customApiKey: options.customApiKey ?? "",
      customApiKeyCandidate: options.customApiKeyCandidate ?? false,
      grants: header.grants ?? [],
      requires: header.requires ?? [],
    });
  }

  /** Loads a script from a URL. Never rejects: `message` contains any error. */
  static async fromURL(url: string, { isExample = false } = {}): Promise<ScriptFetchResult> {
    try {
      const { status, text } = await fetchScriptResponse(url);
      if (status !== 200) {
        return { message: `Server responded with error code: ${status}`, script: null, success: false };
      }
      const script = UserScriptModel.fromMetaMap(parseHeader(text), { url, updateStatus: "upToDate", isExample });
      return { message: "Success", script, success: true };
    } catch (error) {
      return { message: `Error: ${errorText(error)}`, script: null, success: false };
    }
  }

  /** Parses a stored script, including formats of old app versions. Throws if it is damaged. */
  static fromJson(json: JsonObject): UserScriptModel {
    const exampleCode = intOrUndefined(json.get("exampleCode"));
    const getTexts = (key: string) => (listOrUndefined(json.get(key)) ? json.textList(key) : undefined);
    const commonFields = {
      time: json.get("time") === "start" ? ("start" as const) : ("end" as const),
      isExample: json.bool("isExample", (exampleCode ?? 0) > 0),
      grants: getTexts("grants") ?? [],
      requires: getTexts("requires") ?? [],
    };
    if (exampleCode === undefined) {
      return new UserScriptModel({
        ...commonFields,
        enabled: json.bool("enabled"),
        matches: getTexts("matches") ?? ["*"],
        name: json.text("name"),
        version: json.text("version"),
        edited: json.bool("edited"),
        source: json.text("source"),
        url: json.text("url", null),
        updateStatus: parseUpdateStatusIfStored(json) ?? "noRemote",
        customApiKey: json.text("customApiKey", ""),
        customApiKeyCandidate: json.bool("customApiKeyCandidate", false),
      });
    }
    const source = textOrUndefined(json.get("source")) ?? "";
    const header = tryParseHeader(source);
    const exampleUrl = commonFields.isExample ? (exampleScriptURLs()[exampleCode - 1] ?? null) : null;
    const url = textOrUndefined(json.get("url")) ?? header?.downloadURL ?? exampleUrl;
    return new UserScriptModel({
      ...commonFields,
      enabled: boolOrUndefined(json.get("enabled")) ?? true,
      matches: getTexts("urls") ?? header?.matches ?? ["*"],
      name: textOrUndefined(json.get("name")) ?? "Unknown",
      version: textOrUndefined(json.get("version")) ?? header?.version ?? "0.0.0",
      edited: boolOrUndefined(json.get("edited")) ?? false,
      source,
      url,
      updateStatus: parseUpdateStatusIfStored(json) ?? (url === null ? "noRemote" : "upToDate"),
      customApiKey: "",
      customApiKeyCandidate: false,
    });
  }

  toJson(): { readonly [key in keyof UserScriptFields]: JsonWritable } {
    const { enabled, matches, name, version, edited, source, url, updateStatus, isExample, time } = this;
    const { customApiKey, customApiKeyCandidate, grants, requires } = this;
    return {
      enabled,
      matches: [...matches],
      name,
      version,
      edited,
      source,
      url,
      updateStatus: updateStatus === "updating" ? this._statusBeforeCheck : updateStatus,
      isExample,
      time,
      customApiKey,
      customApiKeyCandidate,
      grants: [...grants],
      requires: [...requires],
    };
  }

  /** Applies the user's edit or a newer version. Version and URL in the new source's header override the fields. */
  update(fields: UpdatedScriptFields) {
    Object.assign(this, fields);
    const header = tryParseHeader(fields.source);
    if (header?.version != null) this.version = header.version;
    // Keeps the old URL if the header's is invalid, e.g. "none", so that the script still receives updates.
    if (header?.downloadURL != null && isSafeScriptUrl(header.downloadURL)) this.url = header.downloadURL;
    this.grants = header?.grants ?? [];
    this.requires = header?.requires ?? [];
  }

  /** Shows that a check for updates is running. */
  setUpdating() {
    this._statusBeforeCheck = this.updateStatus;
    this.updateStatus = "updating";
  }

  /** Checks the script's URL for a newer version, without changing the script. */
  async checkUpdateStatus(): Promise<UserScriptUpdateStatus> {
    if (this.url === null) return "noRemote";
    try {
      const { status, text } = await fetchScriptResponse(this.url);
      if (status !== 200) return "error";
      const { version } = parseHeader(text);
      return version !== null && isNewerVersion(version, this.version) ? "updateAvailable" : "upToDate";
    } catch {
      return "error";
    }
  }

  /**
   * URL patterns of the web pages on which the script runs. The default "*" is dropped if the script has "@include"
   * patterns.
   */
  get urlPatterns() {
    const header = tryParseHeader(this.source);
    const includes = header?.includes ?? [];
    const matches = this.matches.filter((pattern) => pattern !== "*" || includes.length === 0);
    return { matches, includes, excludes: header?.excludes ?? [] };
  }

  /** Returns whether the script runs on a web page, at the given time or at any time. */
  shouldInject(url: string, time?: UserScriptTime): boolean {
    if (!this.enabled || (time !== undefined && time !== this.time)) return false;
    return shouldRunOnUrl(this.urlPatterns, url);
  }
}

function parseUpdateStatusIfStored(json: JsonObject): UserScriptUpdateStatus | undefined {
  const name = json.text("updateStatus", undefined);
  const status = updateStatuses.find((one) => one === name);
  if (name !== undefined && !status)
    throw new Error(`${json.getPathForErrors("updateStatus")}: there is no such status`);
  // Older versions of the app stored "updating" if they were closed during a check for updates.
  return status === "updating" ? "error" : status;
}
