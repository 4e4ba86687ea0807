import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/**
 * Creates a connection to a local port that is as slow as a phone's. Unlike the throttling of browsers, this also slows
 * WebSockets down. Start the browser with `--host-resolver-rules=MAP localhost 127.0.0.1:PORT`, so that addresses stay
 * the same.
 */
export async function createSlowConnection(to: number, { roundTripMs = 40, megabits = 20 } = {}) {
  const pass = (from: Socket, into: Socket) => {
    let free = 0;
    const underWay: Buffer[] = [];
    from.on("data", (bytes) => {
      free = Math.max(free, performance.now()) + (bytes.length * 8) / (megabits * 1000);
      // Keeps the order of the bytes, as timers of a busy process may fire in another one.
      underWay.push(bytes);
      setTimeout(() => into.write(underWay.shift()!), free - performance.now() + roundTripMs / 2);
    });
    from.on("close", () => setTimeout(() => into.destroy(), roundTripMs));
    from.on("error", () => undefined);
  };
  const open = new Set<Socket>();
  let isCut = false;
  const server = createServer((near) => {
    if (isCut) {
      near.destroy();
      return;
    }
    open.add(near);
    near.on("close", () => open.delete(near));
    const far = connect(to, "127.0.0.1");
    pass(near, far);
    pass(far, near);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  return {
    port: (server.address() as AddressInfo).port,
    /** Closes all connections and accepts no more until `mend`. */
    cut() {
      isCut = true;
      for (const socket of open) socket.destroy();
    },
    mend() {
      isCut = false;
    },
    close: () => server.close(),
  };
}
