import { type ComponentType, type ReactNode, useEffect, useState } from "react";
import { createDelayedAttributionToUserAction } from "../../utils/last_action.ts";
import { importAppFile } from "../../utils/load_app_files.ts";

/**
 * Returns a component that loads its file when it is first rendered, and shows `placeholder` until then. Replaces
 * React's `lazy`, which may keep showing the fallback when two files load at the same time, and never retries a failed
 * file.
 */
export function lazyView<P extends object>(
  loadModule: () => Promise<{ default: ComponentType<P> }>,
  placeholder: ReactNode = null,
): ComponentType<P> {
  let LoadedView: ComponentType<P> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: lazyView is called once for each file
  return function Loaded(props: P) {
    const [, setReady] = useState(false);
    const [loadError, setLoadError] = useState<unknown>();
    useEffect(() => {
      if (LoadedView) return;
      const markDelayedResult = createDelayedAttributionToUserAction();
      importAppFile(loadModule).then((file) => {
        LoadedView = file.default;
        markDelayedResult();
        setReady(true);
      }, setLoadError);
    }, []);
    if (loadError !== undefined) throw loadError;
    return LoadedView ? <LoadedView {...props} /> : placeholder;
  };
}
