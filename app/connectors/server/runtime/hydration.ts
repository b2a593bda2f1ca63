// Fetches a whole record, of which a service's notice has told only the id.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { relayFetch } from '../relay/relay-fetch.ts';
import type { Fields } from './connector.ts';

/**
 * The flags of a refusal decide what the pass does with the event: retry stops the pass and leaves
 * the event as it is, revoked ends the connection, countedRetry uses up an attempt, and without a
 * flag the event is skipped at once.
 */
export type Hydration =
  | { ok: true; object: Fields }
  | {
      ok: false;
      reason: string;
      message?: string;
      /** Nothing is known yet: the next pass asks again. */
      retry?: true;
      retry_after?: unknown;
      /** Access was taken back at the provider. */
      revoked?: true;
      /** It may work later, but not for ever. */
      countedRetry?: true;
    };

export type Hydrate = (reference: string | null, objectType: string, objectId: string) => Promise<Hydration>;

export function makeRelayHydrator(slug: string, label: string): Hydrate {
  return async (reference, objectType, objectId) => {
    if (!reference)
      return { ok: false, reason: 'no_connection_ref', message: 'This connection needs to be set up again.' };
    const body = { connection_ref: reference, object_type: objectType, object_id: String(objectId) };
    // A request that throws becomes null and so a retry. Thrown on, it would go to the caller's
    // handler for records that can't be read.
    const answer = await relayFetch(`/api/integration-relay/${slug}/hydrate`, { method: 'POST', body }).catch(
      () => null,
    );
    if (!answer)
      return {
        ok: false,
        retry: true,
        reason: 'relay_unreachable',
        message: 'Could not reach the connection service.',
      };
    const fields = fieldsOf(answer.json);
    // Success without an object is a refusal too: status 200 with no error in the body gives the
    // reason http_200.
    if (answer.ok && fields.object) return { ok: true, object: fields.object as Fields };
    return describeRefusal(answer.status, fields, label);
  };
}

/**
 * Status 429 counts before the body's error, so a busy service is asked again whatever it says. A
 * code without a case of its own, such as http_502, gets the last message and no flag, and so no
 * second try.
 */
function describeRefusal(status: number, fields: Record<string, unknown>, label: string): Hydration {
  const reason = readText(fields.error) ?? `http_${status}`;
  if (status === 429)
    return { ok: false, retry: true, reason: 'rate_limited', retry_after: fields.retry_after ?? null };
  if (reason === 'refresh_failed') return { ok: false, retry: true, reason };
  if (reason === 'connection_revoked')
    return {
      ok: false,
      revoked: true,
      reason,
      message: `Your ${label} connection was revoked. Reconnect to resume recording.`,
    };
  if (reason === 'provider_error')
    return {
      ok: false,
      countedRetry: true,
      reason,
      message: `${label} could not return this record. We will try again, and will stop and list it here if it keeps failing.`,
    };
  if (reason === 'object_gone') {
    const gone = `This record was deleted in ${label} before we could record it, so there was nothing to add to your books.`;
    return { ok: false, reason, message: readText(fields.message) ?? gone };
  }
  const message = `${label} could not be asked about this record just now, so it has not been recorded.`;
  return { ok: false, reason, message };
}
