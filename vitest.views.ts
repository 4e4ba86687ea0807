import { setImmediate as nextTurn } from "node:timers/promises";
import { configure } from "@testing-library/react";

// A view listens for changes from its effects on. On a busy machine these come only after the text that a test waits for.
configure({
  asyncWrapper: async (wait) => {
    const found = await wait();
    await nextTurn();
    return found;
  },
});
