import { useContext, useEffect, useState } from "react";
import { getFFScouterKeyRevisionIfUsable } from "../../providers/ffscouter/ffscouter_access.ts";
import type { FFScouterRequestCache } from "../../providers/ffscouter/ffscouter_request_cache.ts";
import { IsSelectedTabContext } from "../chaining/chaining_tab.ts";

interface FFScouterPlayerOrFactionData<T> {
  isLoading: boolean;
  data: T | null;
}

/**
 * Loads FFScouter's data about a player or faction when the view appears. Only for `observer` components: while
 * FFScouter is disabled, no request is sent and no data is returned. A changed `reloadTrigger` loads the data again,
 * unless the cache is recent enough.
 */
export function useFFScouterPlayerOrFactionData<T>(
  cache: FFScouterRequestCache<T> | undefined,
  id: number,
  reloadTrigger?: unknown,
): FFScouterPlayerOrFactionData<T> {
  const [loadedData, setLoadedData] = useState<{ id: number; keyRevision: string; answer: T | null }>();
  // Whether the view's tab in the chaining section is selected. Returning to the tab repeats failed requests.
  const isSelectedTab = useContext(IsSelectedTabContext);
  const keyRevision = isSelectedTab && cache !== undefined && getFFScouterKeyRevisionIfUsable();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the trigger is only compared
  useEffect(() => {
    if (!keyRevision) return;
    let isMounted = true;
    cache!.fetchResponse(id).then(
      (answer) => isMounted && setLoadedData({ id, keyRevision, answer }),
      () => isMounted && setLoadedData({ id, keyRevision, answer: null }),
    );
    return () => {
      isMounted = false;
    };
  }, [cache, id, keyRevision, reloadTrigger]);
  if (!keyRevision) return { isLoading: false, data: null };
  // Also returns the last data while they are loaded again: a placeholder would move what the user is about to tap.
  if (loadedData?.id === id && loadedData.keyRevision === keyRevision)
    return { isLoading: false, data: loadedData.answer };
  // Shows cached data at once, for example after scrolling back.
  const cachedData = cache.getCachedResponse(id);
  return { isLoading: cachedData === null, data: cachedData };
}
