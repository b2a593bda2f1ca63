// What is still to be done in the books before a tax year's figures go to anybody.
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { isReconcilableSql } from '../../../ledger/common/account-types.ts';
import { thresholdOf } from '../../common/contractors.ts';
import { belongsOnReturn, lineOnReturn } from '../../common/returns/tax-lines.ts';
import type { ReadinessItem, TaxReadiness } from '../../common/returns/tax-year.ts';
import { readRecipients } from '../contractors/contractor-list.ts';
import { naturalAmount } from './return-worksheet.ts';
import { periodOf, readTaxFigures, type TaxAccount } from './tax-figures.ts';

/** So many are named of each kind; the others are counted. */
const mostItems = 20;

/**
 * Collects the complete list for each kind of open work and shortens it only at the end, so that
 * the counts stay true. A kind with nothing to do is still returned, with a count of 0.
 */
export async function readReadiness(companyId: number, taxYear: number): Promise<TaxReadiness> {
  const { form, accounts } = await readTaxFigures(companyId, taxYear);
  // An account without activity still matters if it ends with a balance. Only those with neither
  // are left out, as they put no figure on the return.
  const active = accounts.filter((account) => account.activity !== 0 || account.end !== 0);
  const found = {
    unconnected: active
      .filter((account) => belongsOnReturn(account.account_type, form) && !lineOnReturn(account, form))
      .map(nameAccount),
    uncategorized: active.filter((account) => /\buncategori[sz]ed\b/i.test(account.account_name)).map(nameAccount),
    unreconciled: await readUnreconciled(companyId, taxYear),
    drafts: await readDrafts(companyId, taxYear),
    contractors: await readUnnumbered(companyId, taxYear),
  };
  return {
    taxYear,
    checks: Object.entries(found).map(([kind, items]) => {
      // The count is taken before the cut: 27 drafts give a count of 27 and 20 items. The order of
      // each list therefore decides what is named.
      return { kind: kind as keyof typeof found, count: items.length, items: items.slice(0, mostItems) };
    }),
  };
}

/**
 * An account numbered 6100 and called Rent becomes "6100 Rent"; without a number the name stands
 * alone. A row without an id gets no accountId key at all, so there is nothing to link to.
 */
function nameAccount({ id, account_number, account_name, account_type, activity, end }: TaxAccount): ReadinessItem {
  return {
    name: account_number ? `${account_number} ${account_name}` : account_name,
    date: null,
    amount: naturalAmount(account_type, activity + end),
    ...(id === null ? {} : { accountId: id }),
  };
}

/** Accounts that moved in the year and that no statement up to its end has proved. */
async function readUnreconciled(companyId: number, taxYear: number): Promise<ReadinessItem[]> {
  // The end serves twice: as the last day on which an entry counts as movement, and as the date
  // that the latest completed statement must reach. A statement of that very day clears the
  // account, one of the day before does not.
  const { start, end } = periodOf(taxYear);
  const { rows } = await database.query<{ id: number; name: string; date: string | null }>(
    `SELECT id, concat_ws(' ', NULLIF(account_number, ''), account_name) AS name, statement.date
     FROM accounts account
     CROSS JOIN LATERAL (
       SELECT max(statement_date) AS date FROM reconciliation_sessions
       WHERE account_id = account.id AND status = 'completed'
     ) statement
     WHERE company_id = $1 AND ${isReconcilableSql} AND (statement.date IS NULL OR statement.date < $3)
       AND EXISTS (
         SELECT FROM transaction_entries WHERE account_id = account.id AND transaction_date BETWEEN $2 AND $3)
     ORDER BY account_number, account_name`,
    [companyId, start, end],
  );
  // The date is that of the latest completed statement, or null if there has never been one.
  return rows.map(({ id, name, date }) => ({ name, date, amount: null, accountId: id }));
}

/** Invoices and bills that would count if somebody finished them. */
async function readDrafts(companyId: number, taxYear: number): Promise<ReadinessItem[]> {
  // Both halves of the query use the same bounds, first and last day included, and compare the
  // status in lower case, so "Draft" is found too.
  const { start, end } = periodOf(taxYear);
  const { rows } = await database.query<{
    type: 'invoice' | 'bill';
    id: number;
    name: string;
    date: string;
    total: string;
  }>(
    `SELECT 'invoice' AS type, id, concat_ws(' ', 'Invoice', invoice_number) AS name, invoice_date AS date,
       total_amount AS total
     FROM invoices WHERE company_id = $1 AND lower(status) = 'draft' AND invoice_date BETWEEN $2 AND $3
     UNION ALL
     SELECT 'bill', id, concat_ws(' ', 'Bill', bill_number), bill_date, total_amount
     FROM bills WHERE company_id = $1 AND lower(status) = 'draft' AND bill_date BETWEEN $2 AND $3
     ORDER BY date, id`,
    [companyId, start, end],
  );
  return rows.map(({ type, id, name, date, total }) => {
    // The total arrives as text and passes through cents on its way to a number. The type goes
    // along with the id, because an invoice and a bill can have the same id.
    return { name, date, amount: centsToNumber(toCents(total)!), record: { type, id } };
  });
}

/** Contractors whose 1099 is due and would lack the number of whoever gets it. */
async function readUnnumbered(companyId: number, taxYear: number): Promise<ReadinessItem[]> {
  // The set keeps a recipient that the map holds under several keys from being listed more than
  // once. It compares objects, not names, so it depends on those keys sharing one object.
  const recipients = new Set((await readRecipients(database, companyId, taxYear)).values());
  const { threshold } = thresholdOf(taxYear);
  // The threshold is in whole units and the payments in cents: with a threshold of 600, 60,000
  // cents count and 59,999 do not. The largest payments come first, so they are the ones that
  // remain when the list is cut.
  return [...recipients]
    .filter(({ isEligible, numbered, paidCents }) => isEligible && !numbered && paidCents >= threshold * 100)
    .sort((one, other) => other.paidCents - one.paidCents)
    .map(({ vendor, paidCents }) => ({ name: vendor.vendor_name, date: null, amount: centsToNumber(paidCents) }));
}
