import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { continueUserAction } from "../../utils/last_action.ts";
import { loadFile } from "../../utils/load_file.ts";

/**
 * Returns a component that loads its file when it is first rendered, and shows `waiting` until then. Replaces React's
 * `lazy`, which may keep showing the fallback when two files load at the same time, and never retries a failed file.
 */
export function lazyView<P extends object>(
  load: () => Promise<{ default: ComponentType<P> }>,
  waiting: ReactNode = null,
): ComponentType<P> {
  let View: ComponentType<P> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: lazyView is called once for each file
  return function Loaded(props: P) {
    const [, setReady] = useState(false);
    const [loadError, setLoadError] = useState<unknown>();
    useEffect(() => {
      if (View) return;
      const continueAction = continueUserAction();
      loadFile(load).then((file) => {
        View = file.default;
        continueAction();
        setReady(true);
      }, setLoadError);
    }, []);
    if (loadError !== undefined) throw loadError;
    return View ? <View {...props} /> : waiting;
  };
}
