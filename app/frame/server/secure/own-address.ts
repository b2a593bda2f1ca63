// Under which address other devices reach this server: for links and for whatever is to be opened on a tablet or phone.
import { networkInterfaces } from 'node:os';
import { isOwnNetwork } from '../addresses.ts';
import type { Call, Route } from '../routes.ts';

let plainPort = 0;
let securePort: number | null = null;

/** Told by the server. */
export function setPlainPort(port: number): void {
  plainPort = port;
}

/** Told by the server: null when it doesn't listen for HTTPS. */
export function setSecurePort(port: number | null): void {
  securePort = port;
}

/** The computer's IPv4 addresses in its networks, home and office networks first. */
export function networkAddresses(): string[] {
  const addresses = Object.values(networkInterfaces())
    .flatMap((each) => each ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
  return [...addresses.filter(isOwnNetwork), ...addresses.filter((address) => !isOwnNetwork(address))];
}

/**
 * The full address of a path for other devices, over HTTPS where the server has it. The host is the one that the caller
 * used, unless that is a name which means another computer everywhere else.
 */
export function addressForDevices(call: Call, path: string): string {
  const asked = URL.parse(`http://${call.headers.host}`);
  const isHere = !asked || /^(localhost|127\..*|\[::1\])$/.test(asked.hostname);
  // Also that of a proxy in front of the server, whose port is its own.
  if (!isHere && call.raw.protocol === 'https') return `https://${asked.host}${path}`;
  const host = isHere ? (networkAddresses()[0] ?? 'localhost') : asked.hostname;
  if (securePort !== null) return `https://${host}:${securePort}${path}`;
  const port = asked?.port ? `:${asked.port}` : '';
  return `${call.raw.protocol}://${host}${port}${path}`;
}

/** Where customers reach the server from outside, as its administrator says; null while nobody has said so. */
export function outsideOrigin(): string | null {
  return URL.parse(process.env.PAYMENT_PORTAL_URL ?? '')?.origin ?? null;
}

/**
 * The full address of a path for customers: outside, or within the own network as long as there is no way from outside. It
 * never comes from a request, whose sender could have a customer's link lead to a page of their own.
 */
export function publicAddress(path: string): string {
  if (outsideOrigin()) return process.env.PAYMENT_PORTAL_URL!.replace(/\/+$/, '') + path;
  const host = networkAddresses()[0] ?? 'localhost';
  return securePort === null ? `http://${host}:${plainPort}${path}` : `https://${host}:${securePort}${path}`;
}

/** Pages that need camera or position tell by it where to find them. */
export const secureAddressRoutes: Route[] = [
  { method: 'GET', path: '/api/secure-port', access: 'public', handle: () => ({ port: securePort }) },
];
