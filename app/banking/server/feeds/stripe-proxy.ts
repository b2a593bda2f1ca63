// Stripe's bank links run through the cloud service, which holds the keys for them.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud, getInstallationConfig, isKnownToCloud, refusalOfCloud } from '../../../frame/server/cloud.ts';
import type { Refusal } from '../../../frame/server/refusal.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';

export type ProxyResult =
  | { success: true; data: Record<string, unknown> }
  /** The sentence is for the user. */
  | { success: false; status: number; error: string; data?: Record<string, unknown> };

export type ProxyFailure = Extract<ProxyResult, { success: false }>;

interface ProxyOptions {
  /** Of a call that must not be done twice, though it may come twice. */
  requestKey?: string;
  retries?: number;
}

/** Never rejects. A service that is just starting up gets a second chance. */
export async function callAdminFCProxy(
  path: string,
  fields: Record<string, unknown> = {},
  timeoutMs = 60_000,
  { requestKey, retries = 1 }: ProxyOptions = {},
): Promise<ProxyResult> {
  if (isDemoMode()) return { success: false, status: 403, error: demoSentence };
  const identity = await getFCAuthContext();
  if (!identity) return { success: false, status: 400, error: unknownSentence };
  const body = { ...identity, ...fields };
  const attempts = { timeoutMs, retries, pauseMs: () => 3000, isPassing: isStartingUp };
  try {
    const answer = await callCloud(path, { method: 'POST', body, requestKey, ...attempts });
    const data = fieldsOf(answer.body);
    if (answer.ok) return { success: true, data };
    const otherwise = isStartingUp(answer.status) ? startingSentence : `Admin panel returned ${answer.status}`;
    return { success: false, status: answer.status, error: String(data.error || otherwise), data };
  } catch (error) {
    const { message } = error as Error;
    return { success: false, status: 503, error: `Bank connection service unreachable: ${message}` };
  }
}

/** What proves the installation to these endpoints, or null where it has nothing. */
export async function getFCAuthContext(): Promise<Record<string, string | null> | null> {
  return (await isKnownToCloud()) ? { ...(await getInstallationConfig()) } : null;
}

export function refusalOfProxy({ status, error }: ProxyFailure, flags?: Record<string, unknown>): Refusal {
  return refusalOfCloud(status, error, flags);
}

const isStartingUp = (status: number) => [502, 503, 504].includes(status);

const startingSentence = 'Bank connection service is starting up. Please try again in a moment.';
const demoSentence =
  'Bank feed connections are not available in demo mode. Download the full version to connect your bank accounts.';
const unknownSentence = 'This installation is not registered with the bank connection service yet.';
