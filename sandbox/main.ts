import { createServer } from "node:http";

export interface SandboxInfo {
  port: number;
  /** Key of the first player. */
  key: string;
  /** Host names that only this server answers to, with the address that Node reaches them by. */
  names: Record<string, string>;
  /** Milliseconds by which the game's clock runs ahead of the machine's. */
  clockOffset(): number;
  /** Tells every change of that offset. Returns how to stop it. */
  onClock(listener: (offset: number) => void): () => void;
  close(): Promise<void>;
}

export async function startSandbox({ port = 0 }: { stateFolder: string; port?: number }): Promise<SandboxInfo> {
  const server = createServer((_, response) => response.writeHead(404).end());
  await new Promise<void>((done) => server.listen(port, "127.0.0.1", done));
  const address = server.address();
  return {
    port: typeof address === "object" && address ? address.port : port,
    key: "KuvoLocalPlayer1",
    names: {},
    clockOffset: () => 0,
    onClock: () => () => undefined,
    close: () => new Promise((done) => server.close(() => done())),
  };
}
