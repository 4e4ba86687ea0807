import { useContext, useEffect, useState } from "react";
import { getFFScouterAccessId } from "../../providers/ffscouter/ffscouter_access.ts";
import type { FFScouterRequestCache } from "../../providers/ffscouter/ffscouter_request_cache.ts";
import { IsChosenTab } from "../chaining/in_front.ts";

interface Answered<T> {
  loading: boolean;
  answer: T | null;
}

/**
 * What the battle-score service says about one subject, asked for when the view appears and kept as long as it stays.
 * For observers: nothing is asked, nor shown any more, while the service is switched off.
 */
export function useAnswer<T>(answers: FFScouterRequestCache<T> | undefined, id: number): Answered<T> {
  const [known, setKnown] = useState<{ id: number; answer: T | null }>();
  // Whoever comes back to a tab asks again for what the service didn't tell.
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
  // Who scrolls back sees it at once.
  const answer = answers.get(id);
  return { loading: answer === null, answer };
}
