import type { Server as HttpServer } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { createServer as createTlsServer, type Server as TlsServer } from "node:tls";
import type { CertificateAndKey } from "./certificate.ts";

/** Maximum time in ms until a connection has sent its first byte or has finished the TLS handshake. */
const connectionStartTimeoutMs = 10_000;
/** Maximum number of open connections from all devices. */
const maxConnections = 1000;
/** First byte of every TLS connection: the record type "handshake". No HTTP request begins with it. */
const tlsHandshakeByte = 0x16;

/** Accepts http and https connections on the same port, and on several addresses, for one `HttpServer`. */
export class HttpAndHttpsServer {
  /** Handles the requests of all connections, but doesn't listen itself. */
  private readonly _httpServer: HttpServer;
  private readonly _getCertificate: (localAddress: string) => CertificateAndKey | undefined;
  private readonly _tlsServers = new WeakMap<CertificateAndKey, TlsServer>();
  private readonly _listeningServers: Server[] = [];
  private readonly _openSockets = new Set<Socket>();

  /**
   * `getCertificate` returns the certificate for connections to one of this computer's addresses. Undefined: only http
   * connections are accepted there.
   */
  constructor(httpServer: HttpServer, getCertificate: (localAddress: string) => CertificateAndKey | undefined) {
    this._httpServer = httpServer;
    this._getCertificate = getCertificate;
  }

  /** Listens on this address, too. Port 0 means any free port. */
  async listen(port: number, address: string): Promise<AddressInfo> {
    // An HTTP server expects half-open sockets: a client may close its side after the request.
    const socketOptions = { allowHalfOpen: true, noDelay: true };
    const server = createServer(socketOptions, (socket) => this._acceptConnection(socket));
    await new Promise<void>((done, fail) => {
      server.once("error", fail);
      server.listen(port, address, () => {
        server.off("error", fail);
        done();
      });
    });
    this._listeningServers.push(server);
    // Starts the HTTP server's checks for slow requests, which Node.js otherwise starts when that server itself listens.
    this._httpServer.emit("listening");
    return server.address() as AddressInfo;
  }

  async close() {
    const closed = this._listeningServers.splice(0).map((server) => new Promise((done) => server.close(done)));
    for (const socket of this._openSockets) socket.destroy();
    this._httpServer.close();
    await Promise.all(closed);
  }

  private _getOrCreateTlsServer(certificateAndKey: CertificateAndKey): TlsServer {
    const existingServer = this._tlsServers.get(certificateAndKey);
    if (existingServer) return existingServer;
    const tlsOptions = {
      ...certificateAndKey,
      handshakeTimeout: connectionStartTimeoutMs,
      ALPNProtocols: ["http/1.1"],
    };
    const server = createTlsServer(tlsOptions, (socket) => this._httpServer.emit("connection", socket));
    server.on("tlsClientError", (_, socket) => socket.destroy());
    this._tlsServers.set(certificateAndKey, server);
    return server;
  }

  private _acceptConnection(socket: Socket) {
    this._openSockets.add(socket);
    if (this._openSockets.size > maxConnections) this._closeConnectionOfBusiestDevice();
    socket.on("close", () => this._openSockets.delete(socket));
    // A server on all IPv6 addresses reports IPv4 addresses with this prefix.
    const certificateAndKey = this._getCertificate(socket.localAddress?.replace(/^::ffff:/, "") ?? "");
    if (!certificateAndKey) {
      this._httpServer.emit("connection", socket);
      return;
    }
    const destroySocket = () => socket.destroy();
    socket.on("error", destroySocket);
    socket.setTimeout(connectionStartTimeoutMs, destroySocket);
    socket.once("readable", () => {
      socket.setTimeout(0, destroySocket);
      const firstByte: Buffer | null = socket.read(1);
      // The client has closed the connection without sending anything.
      if (!firstByte) return destroySocket();
      socket.unshift(firstByte);
      const server =
        firstByte[0] === tlsHandshakeByte ? this._getOrCreateTlsServer(certificateAndKey) : this._httpServer;
      server.emit("connection", socket);
    });
  }

  /**
   * Closes the oldest connection of the address that has the most. A single device that opens too many connections thus
   * loses its own, and all others still get in.
   */
  private _closeConnectionOfBusiestDevice() {
    const socketsByAddress = Map.groupBy(this._openSockets, (socket) => socket.remoteAddress);
    const [mostSockets = []] = [...socketsByAddress.values()].sort((one, other) => other.length - one.length);
    const [oldestSocket] = mostSockets;
    if (!oldestSocket) return;
    this._openSockets.delete(oldestSocket);
    // Unlike `destroy`, also discards the data that the operating system still holds for a client that doesn't read.
    oldestSocket.resetAndDestroy();
  }
}
