// Requests of the back office. Its staff are no users of the program, so they have a session of their own.
import { readStored, writeStored } from '../../../frame/browser/storage.ts';

export const signedInName = () => readStored('adminUsername') || 'Admin';
export const isSignedIn = () => readStored('adminToken') !== null;

export function keepSession(token: string | null, username: string | null): void {
  writeStored('adminToken', token);
  writeStored('adminUsername', username);
}

/** A refusal throws the server's sentence, else the given one. */
export async function ask<Answer>(method: string, path: string, failure: string, body?: object): Promise<Answer> {
  const answer = await send(method, path, body);
  const content = await answer.json().catch(() => null);
  if (!answer.ok) throw new Error(content?.error || failure);
  return content;
}

export function send(method: string, path: string, body?: object): Promise<Response> {
  const token = readStored('adminToken');
  return fetch(`/api/admin${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
    body: body && JSON.stringify(body),
  });
}
