import { useSyncExternalStore } from "react";
import type { ValueStream } from "../../utils/value_stream.ts";

/** The stream's value; the view is drawn anew when it changes. */
export const useStream = <T>(stream: ValueStream<T>): T =>
  useSyncExternalStore(
    (tell) => stream.listen(tell),
    () => stream.value,
  );
