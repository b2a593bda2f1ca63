// Plaid, which has the Canadian banks, is reached through the cloud service; it holds the access to each connection.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { callCloud, isKnownToCloud, refusalOfCloud, unreachable } from '../../../frame/server/cloud.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { BankLine } from '../../common/bank-lines.ts';

/** What has changed on an account since a cursor. */
export interface AccountChanges {
  lines: BankLine[];
  removedIds: string[];
  cursor: string | null;
  /** In major units, as Plaid writes them. */
  balances: Record<string, unknown>;
}

/** Answers the relay's body; its refusals are thrown with its status and sentence. */
export async function plaidRelay(
  path: string,
  method: 'POST' | 'DELETE',
  body?: object,
): Promise<Record<string, unknown>> {
  if (!(await isKnownToCloud())) throw badRequest('This installation is not registered with the bank service yet.');
  const call = { method, body, timeoutMs: 60_000, retries: 0 };
  const answer = await callCloud(`/api/bank/plaid${path}`, call).catch((failure) => {
    throw unreachable(failure);
  });
  const fields = fieldsOf(answer.body);
  if (answer.ok) return fields;
  throw refusalOfCloud(answer.status, String(fields.error || `Bank service returned ${answer.status}`), {
    errorType: readText(fields.errorType) ?? undefined,
  });
}

/** Plaid asks to begin anew when the bank changes something between two pages. */
const changedBetweenPages = 'mutation_during_pagination';
const mostBeginnings = 3;

export async function readAccountChanges(
  connectionId: string,
  accountId: string,
  since: string | null,
): Promise<AccountChanges> {
  for (let beginning = 1; ; beginning++) {
    try {
      return await readAllPages(connectionId, accountId, since);
    } catch (error) {
      const hasChanged = error instanceof Refusal && error.flags.errorType === changedBetweenPages;
      if (!hasChanged || beginning === mostBeginnings) throw error;
    }
  }
}

async function readAllPages(connectionId: string, accountId: string, since: string | null): Promise<AccountChanges> {
  // By id: a line may be added on one page and corrected or taken back on a later one.
  const lines = new Map<string, BankLine>();
  const removedIds = new Set<string>();
  let cursor = since;
  for (;;) {
    const page = await plaidRelay('/transactions/sync', 'POST', { connectionId, accountId, cursor });
    for (const line of [...listOf(page.added), ...listOf(page.modified)].flatMap(toBankLine)) {
      lines.set(line.lineId!, line);
      removedIds.delete(line.lineId!);
    }
    for (const { transaction_id } of listOf(page.removed)) {
      lines.delete(String(transaction_id));
      removedIds.add(String(transaction_id));
    }
    const next = readText(page.next_cursor);
    if (page.has_more !== true || next === cursor) {
      const account = listOf(page.accounts).find((each) => each.account_id === accountId);
      return {
        lines: [...lines.values()],
        removedIds: [...removedIds],
        cursor: next,
        balances: fieldsOf(account?.balances),
      };
    }
    cursor = next;
  }
}

/** Plaid writes money out above 0. Until the bank has posted a line, its id and amount may change. */
function toBankLine(line: Record<string, unknown>): BankLine[] {
  const [lineId, date, cents] = [readText(line.transaction_id), readDate(line.date), readCents(line.amount)];
  if (line.pending === true || !lineId || !date || cents === null) return [];
  const description = readText(line.name) ?? readText(line.merchant_name) ?? '';
  const [memo, reference] = [readText(line.merchant_name), readText(line.check_number)];
  return [{ date, cents: 0 - cents, description, lineId, memo, reference, raw: line }];
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.map(fieldsOf) : []);
