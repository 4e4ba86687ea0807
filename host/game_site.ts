import { join } from "node:path";
import { servicesAtHostRoot } from "../src/platform/outside_service_names.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { HostContext } from "./context.ts";
import { JsonFileStore } from "./files/json_file_store.ts";
import { createHttpService, isSameWebsite } from "./services/http.ts";

const requestTimeoutMs = 4000;
/** Time for a website to answer while the app already runs. */
const maxAnswerMs = 20_000;

/**
 * Changes the game's website in the configuration to the form in which its pages have it, as the app recognises them by
 * their origin. Browsers hide "www.", so users often write the address without it. Never accepts another website, which
 * would get the user's password. Without a network, the answer of an earlier start counts.
 */
export async function followGameSiteRedirect({ config, sharedFolder }: Pick<HostContext, "config" | "sharedFolder">) {
  const configuredSite = config.game.site;
  const knownSites = new JsonFileStore<string>(join(sharedFolder, "host", "game_sites.json"));
  let site = (await knownSites.readValues()).get(configuredSite);
  try {
    const http = createHttpService({ config } as HostContext);
    const { url = "" } = await http.request({ url: `${configuredSite}/`, timeoutMs: requestTimeoutMs });
    const { origin } = new URL(url);
    if (isSameWebsite(new URL(configuredSite), new URL(url)) && origin !== site) {
      site = origin;
      await knownSites.updateValues((sites) => sites.set(configuredSite, origin));
    }
  } catch (error) {
    log(`The game's website can't be reached: ${errorText(error)}`, "host");
  }
  if (site !== undefined) config.game.site = config.client.gameSite = site;
}

/**
 * Returns the configured websites of the game and the services that can't be reached, for example because an address is
 * misspelt. Requests only their home pages, without any key.
 */
export async function findUnreachableWebsites(context: HostContext): Promise<string[]> {
  const { gameSite, gameApi, serviceUrls } = context.config.client;
  const services = Object.entries(serviceUrls).filter(([name]) => servicesAtHostRoot.includes(name));
  const origins = new Set([gameSite, gameApi, ...services.map(([, url]) => url)].map((url) => new URL(url).origin));
  const http = createHttpService(context);
  const results = await Promise.all(
    [...origins].map((origin) =>
      http.request({ url: `${origin}/`, timeoutMs: maxAnswerMs }).then(
        () => [],
        () => [origin],
      ),
    ),
  );
  return results.flat();
}
