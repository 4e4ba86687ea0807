/** Runs at once, and for what is asked meanwhile once more after a while: the last ask is never left out. */
export function atMostEvery(ms: number, run: () => void): () => void {
  let isResting = false;
  let isAsked = false;
  const go = () => {
    isAsked = false;
    isResting = true;
    setTimeout(() => {
      isResting = false;
      if (isAsked) go();
    }, ms);
    run();
  };
  return () => {
    if (isResting) isAsked = true;
    else go();
  };
}
