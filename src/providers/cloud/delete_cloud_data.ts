import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

/**
 * Deletes the previous player's cloud document and push token, and signs out of the cloud, after the player has deleted
 * their API key or another player has signed in.
 */
export async function deleteCloudDataAndSignOut() {
  if (!platform().config.hasCloud) return;
  // Runs a step and only logs its error, so that the next steps run in any case.
  const runStep = async (step: () => Promise<unknown> | undefined) => {
    try {
      await step();
    } catch (error) {
      log(`Removing the key: ${errorText(error)}`);
    }
  };
  const documents = find("FirestoreHelper");
  // Loads the user's id before the sign-out, as it is the name of the document to delete.
  await runStep(() => documents?.getCloudUserIdOrThrow());
  // Sends all requests at once: if the page is closed or reloaded, none of them would be sent later.
  await Promise.all([
    runStep(() => documents?.deleteUserProfile()),
    runStep(() => platform().push.deleteTokensOfAllBrowsers()),
    runStep(() => platform().cloud.signOut()),
  ]);
}
