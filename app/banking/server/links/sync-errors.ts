// What a failed sync means for the user. The cloud service passes on what banks say, in their own words.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { SyncError, SyncErrorType } from '../../common/bank-links.ts';

export const LEGACY_PROVIDER_GONE_MSG =
  'This bank was connected through our previous provider, which has been discontinued. Re-link it with "Link Bank with Stripe" to resume syncing.';

const kinds: [SyncErrorType, RegExp, string][] = [
  ['disconnected', /disconnected|reconnect|mfa|credential|enrollment/, LEGACY_PROVIDER_GONE_MSG],
  ['timeout', /timed out|timeout/, 'Bank sync timed out. The bank service may be temporarily slow. Please try again.'],
  [
    'service_unavailable',
    /econnrefused|enotfound/,
    'Could not reach the bank sync service. Please check your internet connection and try again.',
  ],
  ['rate_limited', /rate limit|too many/, 'Too many sync requests. Please wait a moment and try again.'],
];

const typesOfFailures: Record<string, SyncErrorType> = {
  timeout: 'timeout',
  connection_refused: 'service_unavailable',
};

/** The first kind that fits wins: a link that has ended is no reason to try again, however the bank puts it. */
export function classifySyncError(failure: Error & { errorType?: string }, answer?: unknown): SyncError {
  const { error } = fieldsOf(answer);
  const text = `${failure.message} ${typeof error === 'string' ? error : ''}`.toLowerCase();
  const failed = typesOfFailures[failure.errorType ?? ''];
  const [errorType, , message] = kinds.find(([type, words]) => type === failed || words.test(text)) ?? [];
  if (!errorType || !message) return { errorType: 'unknown', message: LEGACY_PROVIDER_GONE_MSG, retryable: false };
  return { errorType, message, ...(errorType === 'disconnected' ? { needsReconnect: true } : { retryable: true }) };
}

const statuses: Partial<Record<SyncErrorType, number>> = {
  disconnected: 401,
  timeout: 504,
  service_unavailable: 503,
  rate_limited: 429,
};

export function statusForSyncErrorType(errorType: SyncErrorType, otherwise = 502): number {
  return statuses[errorType] ?? otherwise;
}
