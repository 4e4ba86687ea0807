import { useSyncExternalStore } from "react";
import type { ValueStream } from "../../utils/value_stream.ts";

/** Returns the stream's current value. The view renders again when it changes. */
export const useStreamValue = <T>(stream: ValueStream<T>): T =>
  useSyncExternalStore(
    (onStoreChange) => stream.listenWithCurrentValue(onStoreChange),
    () => stream.value,
  );
