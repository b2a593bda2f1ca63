// Whether this computer is in a private network over which accountants reach it directly, and how it is shared there.
import { execFile } from 'node:child_process';
import { networkInterfaces } from 'node:os';
import { validateEmail } from '../../../../frame/common/field-rules.ts';
import { badRequest } from '../../../../frame/server/refusal.ts';
import type { Route } from '../../../../frame/server/routes.ts';
import { isTailscaleAddress } from '../identity.ts';

export const networkRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/system/tailscale-status',
    access: 'signedIn',
    failure: 'Failed to check Tailscale status',
    handle: () => statusOf(networkInterfaces()),
  },
  {
    method: 'POST',
    path: '/api/system/tailscale-share',
    access: 'installationAdmin',
    failure: 'Failed to run Tailscale share command',
    handle: ({ body }) => share(body.email),
  },
];

export function statusOf(interfaces: ReturnType<typeof networkInterfaces>): object {
  // On macOS a tunnel adapter is called utun with a number, so "utun4" counts here as well as
  // "tailscale0", while "eth0" drops out.
  const adapters = Object.entries(interfaces).filter(([name]) => /tailscale|^utun/i.test(name));
  const address = adapters
    .flatMap(([, addresses]) => addresses ?? [])
    .find(({ address, internal }) => !internal && isTailscaleAddress(address))?.address;
  const [installed, connected] = [adapters.length > 0, address !== undefined];
  const state = connected ? 'running and connected' : installed ? 'installed but not connected' : 'not installed';
  return { installed, connected, ip_address: address ?? null, message: `Tailscale is ${state}` };
}

const timeoutMs = 30_000;

async function share(email: unknown): Promise<object> {
  // With a hyphen in front the program would take the address for one of its options.
  if (!validateEmail(email) || String(email).startsWith('-')) throw badRequest('Valid email address is required');
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  // No shell is started, so the address stays one argument whatever signs it has. A program still
  // running after the timeout is sent a signal to end, which arrives here as an error.
  execFile('tailscale', ['share', String(email)], { timeout: timeoutMs }, (error, output, complaint) =>
    error ? reject(badRequest(reasonOf(error, complaint), { success: false })) : resolve(output),
  );
  const output = await promise;
  const message = `Share invitation sent to ${email}. They will receive an email from Tailscale to accept.`;
  return { success: true, message, output };
}

function reasonOf(error: Error & { code?: unknown }, complaint: string): string {
  // The program's own complaint comes first. When it couldn't be started at all it has written
  // nothing, so Node's message stands in and the code ENOENT decides below.
  const reason = complaint.trim() || error.message;
  if (error.code === 'ENOENT' || /not recognized|not found/i.test(reason))
    return 'Tailscale CLI not found. Please make sure Tailscale is installed and in your system PATH.';
  if (/not logged in/i.test(reason)) return 'Tailscale is not logged in. Please open Tailscale and sign in first.';
  return reason;
}
