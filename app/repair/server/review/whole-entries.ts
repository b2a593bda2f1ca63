// An entry can be wrong in several ways. A correction of one of its accounts waits for the repair that sets the entry right as
// a whole or takes it away: together they would correct the same cents twice.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { findFaults, type PlanScope } from './kind.ts';
import { invoiceEntries } from './kinds/invoice-entries.ts';
import { orphans } from './kinds/orphans.ts';
import { refuseDuplicated } from './plans.ts';

interface WrongEntry {
  id: number;
  type: string;
  reference: string | null;
  invoice_id: number | null;
}

export async function refuseWhollyWrong(client: Transaction, scope: PlanScope, entry: WrongEntry): Promise<void> {
  const { companyId } = scope;
  const { id, type, reference, invoice_id } = entry;
  if (type.toLowerCase() !== 'invoice') return;
  await refuseDuplicated(client, companyId, type, reference);
  if (invoice_id !== null) {
    const { count } = await findFaults(client, invoiceEntries, companyId, 1, [invoice_id]);
    if (count > 0) throw badRequest(`More than this is wrong here. “${invoiceEntries.title}” sets this right too.`);
    return;
  }
  const { rows } = await findFaults(client, orphans, companyId, 1, [id]);
  const isRemovable = rows[0] && (await orphans.plan!(client, scope, rows[0] as never).catch(() => null));
  if (isRemovable) throw badRequest(`The invoice is gone. “${orphans.title}” removes this entry.`);
}
