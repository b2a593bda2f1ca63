// The audit log of whatever posts: a changed or deleted record leaves its journal entries as they were before and after.

import type { AuditedEntry } from '../../../admin/common/audited-entry.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { payrollOwner } from '../../common/pay-readers.ts';
import { journalWithoutPay, wholeJournal } from './journal-view.ts';

export interface PostingChange {
  /** 'transaction' for plain entries, else the `type` under which the records own theirs. */
  type: string;
  ids: readonly number[];
  action: string;
  /** The sentence that people read. */
  summary: string;
}

/** Does the work and records it for each record, with the entries before and after it. */
export async function auditPostings<T>(
  client: Transaction,
  companyId: number,
  actor: Actor,
  { type, ids, action, summary }: PostingChange,
  work: () => Promise<T>,
): Promise<T> {
  const before = await describeEntries(client, companyId, type, ids);
  const result = await work();
  const after = await describeEntries(client, companyId, type, ids);
  for (const id of ids) {
    const changes = { before: before.get(id) ?? [], after: after.get(id) ?? [] };
    auditChange(client, companyId, actor, type.replaceAll(' ', '_'), id, action, summary, changes);
  }
  return result;
}

async function describeEntries(
  client: Runner,
  companyId: number,
  type: string,
  recordIds: readonly number[],
): Promise<Map<number, AuditedEntry[]>> {
  const record = type === 'transaction' ? 'entry.id' : 'entry.owner_id';
  // Everybody reads what became of plain entries, such as the number that a check got when it was printed.
  const journal = type === payrollOwner ? wholeJournal : journalWithoutPay;
  const { rows } = await client.query<{ record_id: number; entries: AuditedEntry[] }>(
    `SELECT ${record} AS record_id, json_agg(json_build_object(
       'id', entry.id, 'date', transaction_date, 'reference', reference_number, 'description', description,
       'total', total_amount, 'voided', is_voided, 'lines', (
         SELECT json_agg(json_build_object('account', account_name, 'debit', debit, 'credit', credit, 'memo', memo) ORDER BY line.id)
         FROM ${journal.lines} line JOIN accounts account ON account.id = line.account_id
         WHERE line.transaction_id = entry.id
       )
     ) ORDER BY entry.id) AS entries
     FROM ${journal.entries} entry
     WHERE company_id = $1 AND ${record} = ANY ($2) AND ($3 = 'transaction' OR owner_type = $3)
     GROUP BY ${record}`,
    [companyId, recordIds, type],
  );
  return new Map(rows.map(({ record_id, entries }) => [record_id, entries]));
}
