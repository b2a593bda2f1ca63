// The same server over HTTPS. Browsers give neither camera nor position to pages of plain http:// addresses, except on the
// computer itself, so that tablets and phones in the network need this.
import type { Server } from 'node:http';
import { createServer } from 'node:https';
import { findCertificate } from './certificate.ts';
import { setSecurePort } from './own-address.ts';

/**
 * Hands all that arrives at the port to the given server. Where that isn't possible, the server works without and says so.
 * Answers the function that ends it.
 */
export async function listenSecurely(server: Server, port: number, host: string): Promise<() => Promise<void>> {
  try {
    const secure = createServer(await findCertificate());
    secure.on('request', (request, response) => server.emit('request', request, response));
    secure.on('upgrade', (request, socket, head) => server.emit('upgrade', request, socket, head));
    secure.timeout = server.timeout;
    secure.headersTimeout = server.headersTimeout;
    await new Promise<void>((resolve, reject) => secure.once('error', reject).listen(port, host, resolve));
    const address = secure.address();
    setSecurePort(typeof address === 'object' && address ? address.port : port);
    return async () => {
      setSecurePort(null);
      secure.close();
      secure.closeAllConnections();
    };
  } catch (error) {
    console.warn(
      `The server works without HTTPS, so tablets and phones get no camera and no position: ${(error as Error).message}`,
    );
    return async () => {};
  }
}
