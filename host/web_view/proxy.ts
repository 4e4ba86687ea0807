import { connect, createServer, type Server, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { createFixedLookup, type ResolvedHost, resolveHost } from "../services/resolve_host.ts";

/** Blocked because Chromium contacts these hosts for itself, without any web page. */
const blockedChromiumServiceHosts = new Set([
  "clients2.google.com",
  "optimizationguide-pa.googleapis.com",
  "safebrowsing.googleapis.com",
  "update.googleapis.com",
]);

const socksVersion = 5;
const socksConnectCommand = 1;
const socksHostNameType = 3;
const socksHostUnreachable = 4;
/**
 * Detects dead connections to servers. After sleep or a change of network, a web page that only listens would otherwise
 * wait forever. Chromium's own check only reaches this proxy.
 */
const deadConnectionDetectionOptions = { keepAlive: true, keepAliveInitialDelay: 45_000 };

/**
 * The proxy through which all connections of web pages go, WebSockets included. It blocks this machine and its network:
 * it resolves each host name itself, and connects only to the addresses that it has checked.
 */
export class FilteringProxy {
  private readonly _addressesByHostName: Record<string, string>;
  private readonly _server: Server;
  private readonly _sockets = new Set<Socket>();
  private _portPromise: Promise<number> | undefined;

  constructor(addressesByHostName: Record<string, string>) {
    this._addressesByHostName = addressesByHostName;
    this._server = createServer({ noDelay: true }, (socket) => {
      this._sockets.add(socket);
      socket.on("close", () => this._sockets.delete(socket));
      socket.on("error", () => socket.destroy());
      this._startSocksHandshake(socket);
    });
  }

  listen(): Promise<number> {
    this._portPromise ??= new Promise((done, fail) => {
      this._server.once("error", fail);
      this._server.listen(0, "127.0.0.1", () => {
        const address = this._server.address();
        done(typeof address === "object" && address ? address.port : 0);
      });
    });
    return this._portPromise;
  }

  close() {
    this._server.close();
    for (const socket of this._sockets) socket.destroy();
  }

  /** Resolves a host name to its IP addresses. Throws if the host is blocked. */
  private async _resolveUnblockedHostOrThrow(host: string, port: number): Promise<ResolvedHost> {
    if (blockedChromiumServiceHosts.has(host)) throw new PlatformError("refused", "Not asked for by any page");
    const resolvedAddress = await resolveHost(host, port, this._addressesByHostName, false);
    if (this._addressesByHostName[host]) return resolvedAddress;
    // Blocks the public addresses of this machine, too, as the host may be reachable there.
    const ownAddresses = Object.values(networkInterfaces()).flat();
    if (resolvedAddress.addresses.some(({ address }) => ownAddresses.some((one) => one?.address === address)))
      throw new PlatformError("refused", "This machine can't be reached from here");
    return resolvedAddress;
  }

  /** Handles the first step of SOCKS 5. Chromium sends each step in one piece, and then waits for the response. */
  private _startSocksHandshake(socket: Socket) {
    socket.once("data", (greeting) => {
      if (greeting[0] !== socksVersion) {
        socket.destroy();
        return;
      }
      socket.write(Buffer.from([socksVersion, 0]));
      socket.once("data", (request) => this._connectToServer(socket, request));
    });
  }

  private _connectToServer(socket: Socket, request: Buffer) {
    const buildResponse = (outcome: number) => Buffer.from([socksVersion, outcome, 0, 1, 0, 0, 0, 0, 0, 0]);
    const sendRefusal = () => socket.end(buildResponse(socksHostUnreachable));
    const portOffset = 5 + (request[4] ?? 0);
    if (request[1] !== socksConnectCommand || request[3] !== socksHostNameType || request.length !== portOffset + 2) {
      sendRefusal();
      return;
    }
    const host = request.toString("latin1", 5, portOffset).toLowerCase();
    this._resolveUnblockedHostOrThrow(host, request.readUInt16BE(portOffset))
      .then((resolvedAddress) => {
        const serverSocket = connect({
          host,
          port: resolvedAddress.port,
          lookup: createFixedLookup(resolvedAddress),
          noDelay: true,
          ...deadConnectionDetectionOptions,
        });
        socket.on("close", () => serverSocket.destroy());
        serverSocket.on("connect", () => {
          serverSocket.on("close", () => socket.destroy());
          socket.write(buildResponse(0));
          serverSocket.pipe(socket);
          socket.pipe(serverSocket);
        });
        serverSocket.on("error", () => (serverSocket.bytesRead > 0 ? socket.destroy() : sendRefusal()));
      })
      .catch(sendRefusal);
  }
}
