// Paychecks that came with a company's history belong to no run, so they are changed like plain entries. Only those who see all
// of their lines may do that: whoever sees the bank's alone would save it without the others, and a copy would tell them.

import type { Runner } from '../../../frame/server/database.ts';
import { forbidden } from '../../../frame/server/refusal.ts';
import { payrollOwner, seesPay } from '../../common/pay-readers.ts';
import { markPay } from '../journal/journal-view.ts';
import type { StoredEntry } from '../journal/stored-entries.ts';

export const hiddenPaySentence = 'This transaction pays employees. Only those who run the payroll can change it.';

export async function refuseHiddenPay(
  client: Runner,
  companyId: number,
  role: string | null,
  entryIds: readonly number[],
): Promise<void> {
  if (seesPay(role ?? '')) return;
  const { rowCount } = await client.query(
    'SELECT FROM transactions WHERE id = ANY ($1) AND company_id = $2 AND public_amount IS NOT NULL LIMIT 1',
    [entryIds, companyId],
  );
  if (rowCount > 0) throw forbidden(hiddenPaySentence);
}

/** What repeats a paycheck tells as much as it does. */
export async function hideCopiedPay(client: Runner, { owner_type: type }: StoredEntry, copyId: number): Promise<void> {
  if (type !== payrollOwner) return;
  await client.query('UPDATE transactions SET owner_type = $2 WHERE id = $1', [copyId, payrollOwner]);
  await markPay(client, [copyId]);
}
