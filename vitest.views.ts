import { setImmediate as nextTurn } from "node:timers/promises";
import { cleanup, configure } from "@testing-library/react";
import { afterAll, inject } from "vitest";

configure({
  asyncUtilTimeout: inject("patience"),
  // Waits one more turn of the event loop after each wait, so that a view's effects have run, too.
  asyncWrapper: async (wait) => {
    const found = await wait();
    await nextTurn();
    return found;
  },
});

// Without isolation, test files share React Testing Library's list of rendered views. A view that is left over breaks the
// next file's cleanup.
afterAll(cleanup);
