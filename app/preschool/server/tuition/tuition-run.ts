// Bills a month of care. Each invoice is written by itself: one that can't be stops none of the others, and whoever saves an
// invoice meanwhile waits for one of these at most.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, centsToNumber } from '../../../frame/common/money.ts';
import { refusalOf } from '../../../frame/server/answers.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Question, Refusal } from '../../../frame/server/refusal.ts';
import { ensureVerticalAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { SavedInvoice } from '../../../sales/common/invoices.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import type { TuitionRun } from '../../common/preschool.ts';
import { type MonthInvoice, type MonthPlan, type PsAccount, planMonth } from './month-plan.ts';

/**
 * Turns the plan for a month into a report of its invoices and, unless only a preview is asked
 * for, writes the ones that are owed. runTuition builds the report first and then fills the same
 * object with what was created or refused. The accounts are ensured once ahead of the loop, and
 * billMonth finds the account of each line in them by the keys of this table.
 */
const accounts = [
  ['tuition', 'Tuition Income', 4210],
  ['discounts', 'Tuition Discounts', 4215],
  ['subsidy', 'Childcare Subsidy Income', 4220],
  ['fees', 'Childcare Fees Income', 4230],
  ['registration', 'Registration Fee Income', 4240],
] as const;

export async function ensurePsAccounts(client: Transaction, companyId: number): Promise<Record<PsAccount, number>> {
  const ids: Partial<Record<PsAccount, number>> = {};
  for (const [key, name, number] of accounts)
    ids[key] = await ensureVerticalAccount(client, companyId, name, 'Income', number);
  // The cast holds as long as the table has a row for each PsAccount key; the compiler doesn't
  // check that here.
  return ids as Record<PsAccount, number>;
}

export async function runTuition(author: Author, body: unknown): Promise<TuitionRun> {
  const { month, preview, status } = fieldsOf(body);
  // Only an explicit false writes anything: a missing preview, null or 0 still counts as a
  // preview.
  const isPreview = preview !== false && preview !== 'false';
  if (!isPreview && status !== 'draft' && status !== 'unpaid') throw badRequest("status must be 'draft' or 'unpaid'");
  const plan = await planMonth(author.companyId, month);
  // The count, the total and the loop below share this one selection, so a preview announces what
  // a real run would attempt on the same plan.
  const owed = plan.invoices.filter((invoice) => !invoice.already_billed && !isNothing(invoice));
  // Lists the skipped and already billed invoices too, but the run's total leaves them out. With
  // 80000 cents already billed and 50000 owed, both are listed, to_create is 1 and the total
  // covers 50000 cents.
  const run: TuitionRun = {
    ...{ month: String(month), label: plan.label, preview: isPreview },
    invoices: plan.invoices.map(({ customer_id, customer_name, kind, already_billed, totalCents, lines }) => ({
      ...{ customer_id, customer_name, kind, already_billed },
      lines: lines.map(({ description, cents }) => ({ description, amount: centsToNumber(cents) })),
      total: centsToNumber(totalCents),
      skip: isNothing({ kind, totalCents }),
    })),
    ...{ warnings: plan.warnings, created: [], failures: [], reopenedYears: [], to_create: owed.length },
    total: centsToNumber(owed.reduce((sum, { totalCents }) => sum + totalCents, 0)),
  };
  if (isPreview) return run;
  run.status = status as TuitionRun['status'];
  if (owed.length === 0) return run;
  // Has a transaction of its own, so an invoice that is refused later doesn't take the accounts
  // with it.
  const ids = await transaction((client) => ensurePsAccounts(client, author.companyId));
  for (const invoice of owed) {
    const { customer_id, customer_name, kind } = invoice;
    try {
      const saved = await journalTransaction((client) =>
        billMonth(client, author, plan, invoice, ids, status as string),
      );
      const { id: invoice_id, invoice_number, reopenedYears } = saved;
      run.created.push({ invoice_id, invoice_number, customer_id, customer_name, kind });
      run.reopenedYears.push(...reopenedYears);
    } catch (error) {
      // A refusal is noted and the loop goes on. A Question, or an error that refusalOf makes
      // nothing of, is thrown on and ends the run.
      const refusal = error instanceof Question ? null : refusalOf(error);
      if (!refusal) throw error;
      run.failures.push({ customer_id, customer_name, kind, error: refusal.message });
    }
  }
  return run;
}

/**
 * A family's lines of 50000 and -50000 cents add up to 0 and are skipped; other kinds are billed
 * whatever their total.
 */
const isNothing = ({ kind, totalCents }: Pick<MonthInvoice, 'kind' | 'totalCents'>) =>
  kind === 'family' && totalCents <= 0;

async function billMonth(
  client: Transaction,
  author: Author,
  { firstDay, label, dueDay }: MonthPlan,
  { customer_id, customer_name, kind, lines, childIds, chargeIds }: MonthInvoice,
  accountIds: Record<PsAccount, number>,
  status: string,
): Promise<SavedInvoice> {
  const { companyId } = author;
  // The due date keeps the first eight characters of firstDay, year and month with both hyphens,
  // and a dueDay of 5 is padded to 05 behind them.
  const saved = await insertInvoice(
    client,
    author,
    {
      ...{ customer_id, invoice_date: firstDay, due_date: `${firstDay.slice(0, 8)}${String(dueDay).padStart(2, '0')}` },
      ...{ status: status === 'draft' ? 'draft' : 'sent', notes: `Childcare ${label}` },
      items: lines.map(({ description, cents, account }) => ({
        ...{
          description,
          quantity: 1,
          unit_price: centsToDecimal(cents),
          tax_rate: 0,
          account_id: accountIds[account],
        },
      })),
    },
    'program',
  );
  // The plan was read before this transaction, so another run may have billed the same month
  // since. That collision becomes a 409, which runTuition notes as a failure.
  await refuseDuplicate(new Refusal(409, `${customer_name} is already billed for ${label}.`), () =>
    client.query(
      `INSERT INTO ps_billed_invoices (invoice_id, company_id, billed_customer_id, kind, billed_month)
       VALUES ($1, $2, $3, $4, $5)`,
      [saved.id, companyId, customer_id, kind, firstDay],
    ),
  );
  await client.query(
    'INSERT INTO ps_billed_children (invoice_id, company_id, child_id) SELECT $1, $2, unnest($3::integer[])',
    [saved.id, companyId, childIds],
  );
  if (chargeIds.length === 0) return saved;
  const { rowCount } = await client.query(
    'UPDATE ps_charges SET invoice_id = $1 WHERE id = ANY ($2) AND company_id = $3 AND invoice_id IS NULL',
    [saved.id, chargeIds, companyId],
  );
  // Only charges without an invoice were claimed: of three ids with one billed meanwhile, rowCount
  // is 2. The comparison needs chargeIds without duplicates, since a row is updated once however
  // often its id is listed.
  if (rowCount < chargeIds.length)
    throw new Refusal(409, 'Charges of this family were removed or billed meanwhile. Preview the month again.');
  return saved;
}
