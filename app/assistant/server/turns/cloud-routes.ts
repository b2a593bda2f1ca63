// What the maker's cloud service counts of the included AI, and what it learns from how answers were received.

import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { utcDateStr } from '../../../frame/common/local-dates.ts';
import { callCloud, getInstallationConfig, isKnownToCloud, refusalOfCloud } from '../../../frame/server/cloud.ts';
import { getAgentConfig, sharesLearning } from '../../../frame/server/language-model.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { Route } from '../../../frame/server/routes.ts';

export const cloudRoutes: Route[] = [
  { method: 'GET', path: '/api/ai/usage', handle: readUsage },
  {
    method: 'POST',
    path: '/api/ai/interaction-track',
    writes: 'viewersToo',
    failure: 'Failed to track interaction',
    // Answers before the record has been sent, so success here doesn't say that it arrived. The
    // catch is needed because nothing awaits the promise, and a failure would otherwise be an
    // unhandled rejection.
    handle: async ({ body }) => {
      // Nobody waits for what only teaches the assistant.
      void forward(fieldsOf(body)).catch((error) => {
        console.warn('A learning record did not reach the cloud service:', error.message);
      });
      return { success: true };
    },
  },
];

async function readUsage(): Promise<unknown> {
  // The month is the first seven characters of the UTC date, such as "2026-03".
  const none = { chats_used: 0, chats_limit: 0, month: utcDateStr(new Date()).slice(0, 7) };
  if (!(await isKnownToCloud())) return none;
  // A call that fails altogether becomes null and ends below as a 500. An answer with an error
  // status keeps its own sentence and flags, which are spread last and so replace the default
  // `errorType`.
  const answer = await callCloud('/api/ai/chat/usage', { retries: 0 }).catch(() => null);
  const { error, usage, ...flags } = fieldsOf(answer?.body);
  if (answer?.ok) return usage ?? none;
  const sentence = typeof error === 'string' ? error : 'Failed to fetch AI usage stats';
  const passing = { errorType: 'service_unavailable' };
  throw answer
    ? refusalOfCloud(answer.status, sentence, { ...passing, ...flags })
    : new Refusal(500, sentence, passing);
}

/**
 * Only these fields leave the installation. Others in the record are dropped, and missing ones are
 * sent as null.
 */
const sentFields = ['request_text', 'ai_response', 'action_type', 'outcome', 'corrections'];

async function forward(record: Record<string, unknown>): Promise<void> {
  // The setting is read anew for each record, so turning learning off takes effect with the next
  // one.
  if (!sharesLearning(await getAgentConfig()) || !(await isKnownToCloud())) return;
  const { installation_id: id } = await getInstallationConfig();
  const fields = Object.fromEntries(sentFields.map((name) => [name, record[name] ?? null]));
  const body = { installation_id: id ?? 'unknown', ...fields };
  const { ok, status } = await callCloud('/api/ai/interactions', { method: 'POST', body });
  if (!ok) throw new Error(`HTTP ${status}`);
}
