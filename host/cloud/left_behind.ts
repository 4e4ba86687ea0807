/*
 * Keeps a stored list of cloud documents that are still to be deleted, each with its owner's
 * refresh token. Adding appends to the list; clearing exchanges each token for a fresh id token
 * and hands it to the removal function given to the constructor. The list is read from the store
 * each time, so memory holds only the promise of a running pass.
 */
import { isFailure } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJson, writeJson } from "../../src/utils/exact_json.ts";
import { errorText, log } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { createSecure } from "../services/secure_file.ts";
import { cloudOf } from "./cloud_client.ts";
import type { Identity } from "./identity.ts";

interface Document {
  refreshToken: string;
  name: string;
}

/**
 * Documents that a user wanted deleted while the cloud didn't answer. They hold the player's key, so they go as soon as
 * it does, also when that user has signed out.
 */
export class LeftBehind {
  private readonly _context: HostContext;
  private readonly _identity: Identity;
  private readonly _remove: (name: string, token: string) => Promise<unknown>;
  private _clearing: Promise<void> | undefined;

  constructor(context: HostContext, identity: Identity, remove: LeftBehind["_remove"]) {
    this._context = context;
    this._identity = identity;
    this._remove = remove;
  }

  /**
   * Without a refresh token nothing is stored, and the caller gets no error.
   */
  async add(name: string) {
    const refreshToken = await this._identity.refreshToken();
    if (refreshToken) await this._keep([...(await this._known()), { refreshToken, name }]);
  }

  /** Tries again. What fails waits for the next time. */
  clear(): Promise<void> {
    // Calls during a pass share its promise, so two passes never run at once on the same instance.
    this._clearing ??= this._clear().finally(() => {
      this._clearing = undefined;
    });
    return this._clearing;
  }

  private async _clear() {
    for (const one of await this._known()) {
      try {
        const renewed = await this._identity.renew(one.refreshToken);
        await this._remove(one.name, renewed.text("id_token"));
      } catch (error) {
        log(`A document of a former player is still there: ${errorText(error)}`, "host");
        // Ends the pass, so this entry and those after it stay stored. After other errors the
        // entry is dropped below.
        if (isFailure(error, "network") || isFailure(error, "timeout")) return;
      }
      // Reads the list again, as add may have stored another document during the requests.
      const left = (await this._known()).filter(({ name }) => name !== one.name);
      await this._keep(left);
    }
  }

  private get _key() {
    return `cloudLeftBehind.${cloudOf(this._context).projectId}`;
  }

  private async _known(): Promise<Document[]> {
    const text = await createSecure(this._context).get(this._key);
    const all = text === null ? [] : (readJson(text) as JsonObject[]);
    return all.map((one) => ({ refreshToken: one.text("refreshToken"), name: one.text("name") }));
  }

  private _keep(all: Document[]) {
    const secure = createSecure(this._context);
    // An empty list removes the key, which _known reads back as no documents.
    return all.length > 0 ? secure.set(this._key, writeJson(all as never)) : secure.delete(this._key);
  }
}
