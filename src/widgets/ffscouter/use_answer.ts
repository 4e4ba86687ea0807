import { useContext, useEffect, useState } from "react";
import { getFFScouterAccessId } from "../../providers/ffscouter/ffscouter_access.ts";
import type { FFScouterRequestCache } from "../../providers/ffscouter/ffscouter_request_cache.ts";
import { IsChosenTab } from "../chaining/in_front.ts";

interface Answered<T> {
  loading: boolean;
  answer: T | null;
}

/**
 * Loads data about a player or faction from the battle score service when the view appears. Only for `observer`
 * components: while the service is disabled, no request is sent and no data is returned.
 */
export function useAnswer<T>(answers: FFScouterRequestCache<T> | undefined, id: number): Answered<T> {
  const [known, setKnown] = useState<{ id: number; answer: T | null }>();
  // Returning to a tab repeats failed requests.
  const isChosen = useContext(IsChosenTab);
  const asker = isChosen && answers !== undefined && getFFScouterAccessId();
  useEffect(() => {
    if (!asker) return;
    let isHere = true;
    answers!.fetch(id).then(
      (answer) => isHere && setKnown({ id, answer }),
      () => isHere && setKnown({ id, answer: null }),
    );
    return () => {
      isHere = false;
      setKnown(undefined);
    };
  }, [answers, id, asker]);
  if (!asker) return { loading: false, answer: null };
  if (known?.id === id) return { loading: false, answer: known.answer };
  // Shows cached data at once, for example after scrolling back.
  const answer = answers.get(id);
  return { loading: answer === null, answer };
}
