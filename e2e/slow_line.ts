import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/**
 * A phone's line to a local port: every byte comes later, and not all at once. Browsers' own throttling leaves web
 * sockets alone. Start the browser with `--host-resolver-rules=MAP localhost 127.0.0.1:PORT`, so that addresses stay.
 */
export async function slowLine(to: number, { roundTripMs = 40, megabits = 20 } = {}) {
  const pass = (from: Socket, into: Socket) => {
    let free = 0;
    const underWay: Buffer[] = [];
    from.on("data", (bytes) => {
      free = Math.max(free, performance.now()) + (bytes.length * 8) / (megabits * 1000);
      // Timers of a busy process may overtake each other, bytes don't.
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
    /** All that is open breaks off, and nothing gets through until `mend`. */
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
