// The maker's relay, through which customers reach estimates of servers that they can't reach themselves. It shows an
// estimate behind a link and keeps the customer's answer until it is asked for.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { supportServiceUrl } from '../../../frame/server/branding.ts';
import type { PublicEstimate } from '../../common/acceptance.ts';

const timeoutMs = 10_000;

/** Answers the link under which the customer finds the estimate. Rejects when the relay can't be reached or refuses. */
export async function publishEstimate(token: string, estimate: PublicEstimate, expiresAt: Date): Promise<string> {
  const response = await call('', { token, estimate, expires_at: expiresAt });
  const { url, error } = fieldsOf(await response.json().catch(() => null));
  if (!response.ok) throw new Error(String(error ?? `The signature service answered ${response.status}`));
  if (typeof url !== 'string' || !/^https?:\/\//.test(url)) throw new Error('The signature service gave no link');
  return url;
}

/**
 * What has become of a link, as the relay says: `status` is 'accepted' or 'declined' once the customer has answered.
 * Null when the relay knows nothing of it; rejects when it can't be reached.
 */
export async function readRelayState(token: string): Promise<Record<string, unknown> | null> {
  const response = await call(`/${encodeURIComponent(token)}/status`);
  const state = await response.json().catch(() => null);
  return response.ok ? fieldsOf(state) : null;
}

function call(path: string, body?: object): Promise<Response> {
  const key = process.env.ADMIN_PANEL_APP_KEY;
  return fetch(`${supportServiceUrl()?.replace(/\/+$/, '')}/api/estimate-relay${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', ...(key && { 'X-Corvanta-App-Key': key }) },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(timeoutMs),
  });
}
