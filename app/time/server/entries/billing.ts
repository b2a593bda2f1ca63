// From hours to invoices. Each entry is a line of its own, and stands on one invoice only, however many people bill at once.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Question, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import type { BilledHours, TimeEntry } from '../../common/time-entries.ts';

/** With `version`, by which the claim notices that somebody has changed the entry since it was read. */
export type BillableEntry = TimeEntry & { version: string };

/** Writes a draft, which its owner looks over before it counts. */
export async function billEntries(author: Author, body: unknown): Promise<BilledHours> {
  // The steps run from cheap to binding: the request is checked first, then the entries are read,
  // judged and written to the draft. They are claimed last, because the claim needs the id of the
  // new invoice. Reading takes no lock, so the `version` of each entry has to travel from
  // `readEntries` to `claimHours`.
  const fields = fieldsOf(body);
  const ids = readIds(fields.time_entry_ids);
  const customer_id = readId(fields.customer_id);
  if (customer_id === null) throw badRequest('Please select a customer');
  const saved = await postOnce(author.companyId, body, async (client) => {
    const entries = await readEntries(client, author.companyId, ids);
    refuseUnbillable(entries, customer_id);
    // Asked only after the refusals, so nobody confirms missing rates for hours that can't be
    // billed anyway. Nothing but a literal `true` skips the question, and such entries then go out
    // at a price of 0.
    if (fields.allow_missing_rates !== true) askAboutRates(entries);
    const { invoice_date, due_date, payment_terms, notes } = fields;
    const items = entries.map(lineOfHours);
    const invoice = { customer_id, invoice_date, due_date, payment_terms, notes, status: 'draft', items };
    const { id, invoice_number } = await insertInvoice(client, author, invoice, 'program');
    await claimHours(client, entries, id);
    return { id, invoice_number, count: entries.length };
  });
  const { id, invoice_number, count } = saved;
  const hours = countOf(count, 'time entry');
  return { message: `Invoice ${invoice_number} created from ${hours}`, invoice_id: id, invoice_number };
}

/** For invoices that were written elsewhere. What can't be on this one is passed over. */
export async function markInvoiced(companyId: number, body: unknown): Promise<TimeEntry[]> {
  const { time_entry_ids, invoice_id } = fieldsOf(body);
  if (!Array.isArray(time_entry_ids) || time_entry_ids.length === 0)
    throw badRequest('time_entry_ids array is required');
  // Unreadable ids are dropped here, where `readIds` turns them into a failure. If none is left,
  // the update matches nothing and the answer is an empty list.
  const ids = time_entry_ids.map(readId).filter((id) => id !== null);
  return transaction(async (client) => {
    // The key share lock keeps the invoice from being deleted until the entries point to it, yet
    // lets others change its ordinary columns. An unreadable id arrives as NULL, equals no row and
    // ends as not found.
    const { rows: invoices } = await client.query<{ id: number; customer_id: number }>(
      'SELECT id, customer_id FROM invoices WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
      [readId(invoice_id), companyId],
    );
    if (!invoices[0]) throw notFound('Invoice not found');
    // Taken before the update, which by itself would lock the rows in whatever order it comes
    // across them.
    await client.query(holdEntries, [companyId, ids]);
    const { rows } = await client.query<TimeEntry>(
      `UPDATE time_entries SET invoiced = TRUE, invoice_id = $3, updated_at = now()
       WHERE company_id = $1 AND id = ANY ($2) AND NOT invoiced AND punch_id IS NULL AND customer_id = $4 RETURNING *`,
      [companyId, ids, invoices[0].id, invoices[0].customer_id],
    );
    return rows;
  });
}

/**
 * Duplicates are removed because `readEntries` compares the number of rows with the number of ids:
 * [7, 7] would find one row for two ids and be refused. An unreadable id becomes 0 instead of
 * vanishing, so that it counts as missing there and isn't silently left off the invoice.
 */
function readIds(value: unknown): number[] {
  if (!Array.isArray(value) || value.length === 0) throw badRequest('Please select the hours to bill');
  return [...new Set(value.map((id) => readId(id) ?? 0))];
}

/** Whoever locks several does so by id, so that no two wait for each other. */
const holdEntries = 'SELECT FROM time_entries WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR UPDATE';

/**
 * `xmin` is PostgreSQL's own mark of the transaction that wrote the row as it stands, so any later
 * update gives the entry another version. The order by date and id is also the order of the lines
 * on the invoice.
 */
async function readEntries(client: Runner, companyId: number, ids: number[]): Promise<BillableEntry[]> {
  const { rows } = await client.query<BillableEntry>(
    `SELECT *, xmin::text AS version FROM time_entries WHERE company_id = $1 AND id = ANY ($2) ORDER BY entry_date, id`,
    [companyId, ids],
  );
  if (rows.length < ids.length) throw notFound('Some of these hours do not exist, or they were deleted meanwhile.');
  return rows;
}

/**
 * The obstacles are tried in this order and the first that applies to any entry is the one
 * reported. An entry both invoiced and not billable is therefore named as already on an invoice.
 */
function refuseUnbillable(entries: readonly BillableEntry[], customerId: number): void {
  const obstacles: [sentence: string, stands: (entry: BillableEntry) => boolean][] = [
    ['already on an invoice', (entry) => entry.invoiced],
    ['still running', (entry) => entry.timer_start !== null && entry.timer_end === null],
    ['not billable', (entry) => !entry.billable],
    ["another customer's", (entry) => entry.customer_id !== customerId],
  ];
  for (const [sentence, stands] of obstacles) {
    const found = entries.filter(stands);
    if (found.length === 0) continue;
    const isAre = found.length === 1 ? 'is' : 'are';
    throw new Refusal(409, `Nothing was billed: ${nameAll(found)} ${isAre} ${sentence}.`);
  }
}

/**
 * Only a missing rate raises the question; a rate of 0 was entered by somebody and passes. The ids
 * go along with the question, so the asker can tell which entries are meant.
 */
function askAboutRates(entries: readonly BillableEntry[]): void {
  const free = entries.filter((entry) => entry.hourly_rate === null);
  if (free.length === 0) return;
  const has = free.length === 1 ? 'has' : 'have';
  throw new Question(`${nameAll(free)} ${has} no hourly rate and would be billed at 0.`, {
    missingRates: free.map(({ id }) => id),
  });
}

/**
 * Names three entries at most, to keep the sentence short: of five, it gives three and then "and 2
 * more".
 */
function nameAll(entries: readonly TimeEntry[]): string {
  const names = entries.slice(0, 3).map((entry) => `"${describe(entry)}"`);
  const more = entries.length - names.length;
  return names.join(', ') + (more > 0 ? ` and ${more} more` : '');
}

const describe = ({ entry_date, description }: TimeEntry): string => {
  // Relies on the date being text such as 2024-03-05, which becomes 03/05/2024. A description of
  // nothing but blanks counts as none.
  const [year, month, day] = entry_date.split('-');
  return `${month}/${day}/${year} - ${description?.trim() || 'Professional services'}`;
};

/** The line of an invoice that bills the entry. */
export function lineOfHours(entry: TimeEntry) {
  // Hours are rounded to four decimals, and the outer `Number` turns the text from `toFixed` back
  // into a number: 1.33333 becomes 1.3333, and 1.5 stays 1.5 without trailing zeros.
  return {
    description: describe(entry),
    quantity: Number(Number(entry.hours).toFixed(4)),
    unit_price: entry.hourly_rate ?? 0,
    time_entry_id: entry.id,
  };
}

/** All of them or none: what was billed or changed since it was read ends the whole invoice. */
export async function claimHours(client: Runner, entries: readonly BillableEntry[], invoiceId: number): Promise<void> {
  // The two arrays are unnested side by side, so they must list the entries in the same order for
  // each id to meet its own version. An entry that is invoiced by now, or carries another `xmin`,
  // drops out of `held` and isn't updated. The locks are taken by id, as in `holdEntries`.
  const { rowCount } = await client.query(
    `WITH held AS (
       SELECT entry.id FROM time_entries entry
         JOIN unnest($1::integer[], $2::text[]) AS billed (id, version) ON billed.id = entry.id
       WHERE NOT invoiced AND entry.xmin::text = version ORDER BY entry.id FOR UPDATE OF entry
     )
     UPDATE time_entries entry SET invoiced = TRUE, invoice_id = $3, updated_at = now() FROM held
     WHERE entry.id = held.id AND NOT invoiced`,
    [entries.map(({ id }) => id), entries.map(({ version }) => version), invoiceId],
  );
  // With five entries read and one edited since, four rows are updated and this throws, still
  // inside the callback that wrote the invoice.
  if (rowCount < entries.length)
    throw new Refusal(409, 'Nothing was billed: somebody has billed or changed some of these hours meanwhile.');
}
