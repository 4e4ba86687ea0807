import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { errorText, log } from "../src/utils/log.ts";
import type { Access } from "./access.ts";
import { rewriteFile } from "./files/atomic.ts";
import type { PhoneAdvice } from "./place.ts";

export interface WayIn {
  /** Lets one browser in. It is for the player's eyes only. */
  address: string;
  /** A file whose page leads there, for a browser to be started with. */
  page?: string;
  /** For another device, where one can reach the app. */
  phone?: PhoneWay;
}

export interface PhoneWay extends PhoneAdvice {
  address: string;
}

/**
 * Makes the ways into the app. Everybody on this machine can read what a program was started with, so no browser is
 * started with the address itself but with the name of a file that only this account can read.
 */
export class WaysIn {
  private readonly _folder: string;
  private readonly _access: Access;
  private readonly _base: () => string;

  /** `base` tells where the app is by now. */
  constructor(folder: string, access: Access, base: () => string) {
    this._folder = join(folder, "host", "ways_in");
    this._access = access;
    this._base = base;
    // What a killed host left there.
    rmSync(this._folder, { recursive: true, force: true });
  }

  /** `page` is the one to begin with. */
  make(page = "/"): WayIn {
    return { address: this._addressOf(this._access.newCode(), page) };
  }

  async makeWithPage(): Promise<WayIn> {
    const page = join(this._folder, `${randomUUID()}.html`);
    const address = this._addressOf(this._access.newCode(() => rmSync(page, { force: true })));
    const lead = `<script>location.replace("${address}")</script>`;
    try {
      await rewriteFile(page, `<!doctype html><meta charset="utf-8"><title>Zendra Kuvo</title>${lead}`);
      return { address, page };
    } catch (error) {
      log(`way in: ${errorText(error)}`, "host");
      return { address };
    }
  }

  private _addressOf = (code: string, page = "/") => `${this._base()}${page}#code=${code}`;
}
