import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/**
 * Starts a proxy for a local port, which is as slow as a phone's connection. Unlike the throttling of browsers, this
 * also slows WebSockets down. Start the browser with `--host-resolver-rules=MAP localhost 127.0.0.1:PORT`, so that
 * addresses stay the same.
 */
export async function createSlowConnection(targetPort: number, { roundTripMs = 40, megabits = 20 } = {}) {
  const forwardBytes = (from: Socket, into: Socket) => {
    let lineFreeAt = 0;
    const pendingBytes: Buffer[] = [];
    from.on("data", (bytes) => {
      lineFreeAt = Math.max(lineFreeAt, performance.now()) + (bytes.length * 8) / (megabits * 1000);
      // Takes the bytes from a queue, as the timers of a busy process may fire in the wrong order.
      pendingBytes.push(bytes);
      const delayMs = Math.max(lineFreeAt - performance.now(), 0) + roundTripMs / 2;
      setTimeout(() => into.write(pendingBytes.shift()!), delayMs);
    });
    from.on("close", () => setTimeout(() => into.destroy(), roundTripMs));
    from.on("error", () => undefined);
  };
  const openSockets = new Set<Socket>();
  let receivedByteCount = 0;
  let isClosed = false;
  const server = createServer((clientSocket) => {
    if (isClosed) {
      clientSocket.destroy();
      return;
    }
    openSockets.add(clientSocket);
    clientSocket.on("close", () => openSockets.delete(clientSocket));
    const targetSocket = connect(targetPort, "127.0.0.1");
    forwardBytes(clientSocket, targetSocket);
    forwardBytes(targetSocket, clientSocket);
    targetSocket.on("data", ({ length }) => {
      receivedByteCount += length;
    });
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  return {
    port: (server.address() as AddressInfo).port,
    /** Number of bytes that the browser has received so far. */
    get receivedByteCount() {
      return receivedByteCount;
    },
    /** Closes all connections and accepts no more until `acceptConnections`. */
    closeConnections() {
      isClosed = true;
      for (const socket of openSockets) socket.destroy();
    },
    acceptConnections() {
      isClosed = false;
    },
    close: () => server.close(),
  };
}
