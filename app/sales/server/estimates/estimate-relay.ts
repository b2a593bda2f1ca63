// The maker's relay, through which customers reach estimates of servers that they can't reach themselves. It shows an
// estimate behind a link and keeps the customer's answer until it is asked for.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudAnswer, callCloud } from '../../../frame/server/cloud.ts';
import type { PublicEstimate } from '../../common/acceptance.ts';

/** Answers the link under which the customer finds the estimate. Rejects when the relay can't be reached or refuses. */
export async function publishEstimate(token: string, estimate: PublicEstimate, expiresAt: Date): Promise<string> {
  const { ok, status, body } = await call('', { token, estimate, expires_at: expiresAt });
  const { url, error } = fieldsOf(body);
  if (!ok) throw new Error(String(error ?? `The signature service answered ${status}`));
  if (typeof url !== 'string' || !/^https?:\/\//.test(url)) throw new Error('The signature service gave no link');
  return url;
}

/**
 * What has become of a link, as the relay says: `status` is 'accepted' or 'declined' once the customer has answered.
 * Null when the relay knows nothing of it; rejects when it can't be reached.
 */
export async function readRelayState(token: string): Promise<Record<string, unknown> | null> {
  const { ok, body } = await call(`/${encodeURIComponent(token)}/status`);
  return ok ? fieldsOf(body) : null;
}

function call(path: string, body?: object): Promise<CloudAnswer> {
  const method = body ? 'POST' : 'GET';
  return callCloud(`/api/estimate-relay${path}`, { method, body, timeoutMs: 10_000, retries: 0 });
}
