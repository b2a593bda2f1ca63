// Loaded before each test file: tests reach this computer only. A client whose address a test forgot to set would
// otherwise call the real service, with whatever the test made up.
import { isIP, Socket } from 'node:net';

const connect = Socket.prototype.connect as (this: Socket, ...options: unknown[]) => Socket;

Socket.prototype.connect = function (this: Socket, ...options: unknown[]) {
  const host = askedHost(options);
  if (!host || isThisComputer(host)) return connect.apply(this, options);
  // Names that nobody may have are asked for on purpose.
  const code = host.endsWith('.invalid') ? 'ENOTFOUND' : 'ECONNREFUSED';
  const refusal = Object.assign(new Error(`Tests don't reach ${host}`), { code });
  process.nextTick(() => this.destroy(refusal));
  return this;
} as Socket['connect'];

/** `net` passes on its own list of arguments as one, with the options in front. */
function askedHost(options: unknown[]): string | undefined {
  const [first, second] = Array.isArray(options[0]) ? options[0] : options;
  if (typeof first === 'object' && first !== null) return (first as { host?: string }).host;
  return typeof second === 'string' ? second : undefined;
}

function isThisComputer(host: string): boolean {
  if (isIP(host) === 4) return host.startsWith('127.');
  return host === 'localhost' || host === '::1' || host.endsWith('.localhost');
}
