import { runInAction } from "mobx";
import { unawaited } from "../utils/unawaited.ts";

/**
 * For a class whose stored values take a moment to come. What the player changes meanwhile is made on top of them once
 * they are there, else they would undo it; from then on it happens at once.
 */
export function onceLoaded(loaded: Promise<void>, name: string): (change: () => void) => void {
  let isLoaded = false;
  const ready = loaded.then(() => {
    isLoaded = true;
  });
  return (change) => {
    if (isLoaded) runInAction(change);
    else
      unawaited(
        ready.then(() => runInAction(change)),
        name,
      );
  };
}
