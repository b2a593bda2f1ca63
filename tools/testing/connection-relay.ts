// Stands in for the relay through which accountants reach clients behind firewalls. It has the real one's limits, and loses
// answers and connections when a test says so. Started by hand, it listens at the port that is named: 0 takes any.
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { Server, type Socket } from 'socket.io';

const largestMessage = 1_000_000;

export class ConnectionRelay {
  url = '';
  /** How long it waits for a client. */
  patienceMs = 30_000;
  /** Of each way between accountant and client. */
  wayMs = 0;
  /** What becomes of a request: 'answer' lets the client work and loses what it says, 'request' breaks off before. */
  loses: (endpoint: string, method: string) => 'answer' | 'request' | undefined = () => undefined;
  readonly clients = new Map<string, Socket>();
  /** The first secret that came with an id. */
  private readonly secrets = new Map<string, string>();

  async start(port = 0): Promise<() => void> {
    const server = createServer(async (request, response) => {
      const asked = (await json(request).catch(() => ({}))) as Record<string, any>;
      const answer = await this.pass(asked, request.headers['x-accountant-credential']);
      if (answer)
        response.writeHead(answer.status, { 'content-type': 'application/json' }).end(JSON.stringify(answer.data));
      else request.socket.destroy();
    });
    const sockets = new Server(server, { maxHttpBufferSize: largestMessage, serveClient: false });
    sockets.use((socket, next) => {
      const { connectionId, pairingSecret } = socket.handshake.auth;
      const known = this.secrets.get(connectionId) ?? pairingSecret;
      if (!connectionId || !pairingSecret || known !== pairingSecret) return next(new Error('Unknown connection'));
      this.secrets.set(connectionId, pairingSecret);
      next();
    });
    sockets.on('connection', (socket) => {
      const { connectionId } = socket.handshake.auth;
      this.clients.set(connectionId, socket);
      socket.on('disconnect', () => this.clients.get(connectionId) === socket && this.clients.delete(connectionId));
    });
    server.listen(port, '127.0.0.1');
    await once(server, 'listening');
    this.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    return () => {
      server.closeAllConnections();
      void sockets.close();
    };
  }

  /** Breaks the lines of all clients, who dial in again by themselves. */
  dropClients(): void {
    for (const socket of this.clients.values()) socket.conn.close();
  }

  private async pass(
    { connectionId, ...asked }: Record<string, any>,
    accountantCredential: unknown,
  ): Promise<{ status: number; data: unknown } | null> {
    const socket = this.clients.get(connectionId);
    if (!socket) return { status: 503, data: { error: 'The client is not connected', errorType: 'client_offline' } };
    const lost = this.loses(asked.endpoint, asked.method);
    if (lost === 'request') return null;
    await delay(this.wayMs);
    const relayed = { ...asked, accountantCredential };
    const answer = await socket
      .timeout(this.patienceMs)
      .emitWithAck('relay:request', relayed)
      .catch(() => null);
    await delay(this.wayMs);
    if (lost === 'answer') return null;
    return answer ?? { status: 504, data: { error: 'The client did not answer in time', errorType: 'timeout' } };
  }
}

/** Starts it for the test file, whose servers find it by `RELAY_URL`. */
export async function startConnectionRelay(): Promise<ConnectionRelay> {
  const { releaseAfterTests } = await import('./release.ts');
  const relay = new ConnectionRelay();
  releaseAfterTests(await relay.start());
  process.env.RELAY_URL = relay.url;
  return relay;
}

if (import.meta.main) {
  const relay = new ConnectionRelay();
  await relay.start(Number(process.argv[2] ?? 0));
  console.log(`The connection relay listens at ${relay.url}`);
}
