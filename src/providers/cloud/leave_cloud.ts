import { find } from "../../config/registry.ts";
import { platform } from "../../platform/platform.ts";
import { errorText, log } from "../../utils/log.ts";

/** Whoever takes their key out leaves no document, no token and no identity behind. */
export async function leaveCloud() {
  // One that fails must not keep the others from being done.
  const tried = async (step: () => Promise<unknown> | undefined) => {
    try {
      await step();
    } catch (error) {
      log(`Removing the key: ${errorText(error)}`);
    }
  };
  const documents = find("FirestoreHelper");
  // Only then can it be said which document has to go before its user does.
  await tried(() => documents?.ownId());
  // All without waiting: the player may load this page anew, and nobody would go on.
  await Promise.all([
    tried(() => documents?.deleteUserProfile()),
    tried(() => platform().push.deleteToken()),
    tried(() => platform().cloud.signOut()),
  ]);
}
