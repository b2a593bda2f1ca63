// The one way to the Velmora Platform, the maker's commerce platform. A company proves itself there by its own API key.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type CloudAnswer, type CloudCall, callCloud } from '../../../frame/server/cloud.ts';

const usualAddress = 'https://platform.velmora.example';
const timeoutMs = 15_000;

/** Answers refusals too; rejects when the platform can't be reached or is at fault itself. */
async function ask(apiKey: string, path: string, call: CloudCall = {}): Promise<CloudAnswer> {
  const answer = await callCloud(`/api/v1/${path}`, {
    retries: 0,
    timeoutMs,
    ...call,
    baseUrl: process.env.PLATFORM_API_URL || usualAddress,
    headers: { 'x-api-key': apiKey },
  });
  if (answer.status >= 500) throw new Error(refusalOf(answer) ?? `The platform answered ${answer.status}`);
  return answer;
}

const refusalOf = ({ body }: CloudAnswer): string | null => readText(fieldsOf(body).error);

export interface Organization {
  id: string;
  name: string;
}

export async function testConnection(
  apiKey: string,
  orgId: string,
): Promise<{ success: true; organization: Organization } | { success: false; error: string | null }> {
  const answer = await ask(apiKey, `organization?${new URLSearchParams({ org_id: orgId })}`);
  const { id, name } = fieldsOf(answer.body);
  const organization = { id: readText(id), name: readText(name) };
  if (answer.ok && organization.id)
    return { success: true, organization: { id: organization.id, name: organization.name ?? organization.id } };
  return { success: false, error: answer.ok ? null : refusalOf(answer) };
}

export type PlatformList = 'subscriptions' | 'commissions' | 'payouts';

/** What has changed since then, page by page. */
export async function* readRecords(
  apiKey: string,
  list: PlatformList,
  updatedSince: Date | null,
): AsyncGenerator<Record<string, unknown>[]> {
  let cursor: string | null = null;
  do {
    const asked = new URLSearchParams();
    if (updatedSince) asked.set('updated_since', updatedSince.toISOString());
    if (cursor) asked.set('cursor', cursor);
    const answer = await ask(apiKey, `${list}?${asked}`);
    if (!answer.ok) throw new Error(refusalOf(answer) ?? `The platform refused to list ${list} (${answer.status})`);
    const { records, next_cursor } = fieldsOf(answer.body);
    yield Array.isArray(records) ? records.map(fieldsOf) : [];
    const next = readText(next_cursor);
    // A cursor that leads to itself would never end.
    cursor = next === cursor ? null : next;
  } while (cursor);
}

/** The platform takes each id once. */
export async function sendEvent(
  apiKey: string,
  event: { id: string; event_type: string; payload: unknown },
): Promise<void> {
  const answer = await ask(apiKey, 'events', { method: 'POST', body: event, requestKey: event.id });
  if (!answer.ok) throw new Error(refusalOf(answer) ?? `The platform answered ${answer.status}`);
}
