import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { ownDoingGoesOn } from "../../utils/last_deed.ts";
import { loadFile } from "../../utils/load_file.ts";

/**
 * A view whose file loads when it is first shown; until then `waiting` is, or nothing. React's own `lazy` may go on showing its
 * fallback until something else changes, when two of them load at the same time, and it never asks for a file again.
 */
export function loadedView<P extends object>(
  load: () => Promise<{ default: ComponentType<P> }>,
  waiting: ReactNode = null,
): ComponentType<P> {
  let View: ComponentType<P> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each file
  return function Loaded(props: P) {
    const [, setReady] = useState(false);
    const [fault, setFault] = useState<unknown>();
    useEffect(() => {
      if (View) return;
      const goOn = ownDoingGoesOn();
      loadFile(load).then((file) => {
        View = file.default;
        goOn();
        setReady(true);
      }, setFault);
    }, []);
    if (fault !== undefined) throw fault;
    return View ? <View {...props} /> : waiting;
  };
}
