import { setImmediate as nextTurn } from "node:timers/promises";
import { configure } from "@testing-library/react";

// Waits one more turn of the event loop after each wait, so that a view's effects have run, too.
configure({
  asyncWrapper: async (wait) => {
    const found = await wait();
    await nextTurn();
    return found;
  },
});
