import { runInAction } from "mobx";
import { unawaited } from "../utils/unawaited.ts";

/**
 * Returns a function that applies a change to stored values, at the earliest once these are loaded. Otherwise the
 * loaded values would overwrite the user's change.
 */
export function createChangeDeferrerUntilLoaded(whenLoaded: Promise<void>, name: string): (change: () => void) => void {
  let isLoaded = false;
  const whenChangesAllowed = whenLoaded.then(() => {
    isLoaded = true;
  });
  return (change) => {
    if (isLoaded) runInAction(change);
    else
      unawaited(
        whenChangesAllowed.then(() => runInAction(change)),
        name,
      );
  };
}
