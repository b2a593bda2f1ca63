// What a case was settled for: the firm gets back what it has laid out, then its share of the rest, and the client the net.
// Recording posts nothing; the money goes through trust.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { billCostSql } from '../../../purchases/server/bills/bill-kind.ts';
import type { ListedRecovery, Recovery } from '../../common/billing.ts';
import { isOpenCostSql } from '../billing/matter-costs.ts';

/** For wrong figures. What was paid out by them is taken back first, in the trust ledger. */
export async function deleteRecovery(client: Transaction, { companyId, actor }: Author, id: number): Promise<void> {
  // The full row lock keeps a distribution of the same settlement from starting between the status
  // check and the delete.
  const { rows } = await client.query<{ status: string; gross_recovery: string; matter_number: string }>(
    `SELECT recovery.status, gross_recovery, matter_number
     FROM contingency_recoveries recovery JOIN matters ON matters.id = matter_id
     WHERE recovery.id = $1 AND recovery.company_id = $2 FOR UPDATE OF recovery`,
    [id, companyId],
  );
  const [recovery] = rows;
  if (!recovery) throw notFound('Settlement not found');
  if (recovery.status !== 'pending')
    throw new Refusal(409, 'This settlement was distributed. Void that posting in the trust ledger first.');
  await client.query('DELETE FROM contingency_recoveries WHERE id = $1', [id]);
  const summary = `Recovery on ${recovery.matter_number} deleted: gross $${recovery.gross_recovery}`;
  auditChange(client, companyId, actor, 'contingency_recovery', id, 'delete', summary);
}

interface SettledMatter {
  id: number;
  matter_number: string;
  billing_method: string;
  contingency_percent: string | null;
  customer_name: string;
}

/**
 * Costs come off the gross first, and the percent applies to the rest. A gross of $100,000 with
 * $4,000 of open costs at 33% gives a fee of $31,680 and a net of $64,320. Typed costs or a typed
 * fee take the place of the worked-out ones.
 */
export async function recordRecovery(client: Transaction, author: Author, body: unknown): Promise<Recovery> {
  const fields = fieldsOf(body);
  const { companyId, userId, actor } = author;
  const matterId = readReference(fields.matter_id);
  if (matterId === null) throw badRequest('matter_id is required');
  const gross = readCents(fields.gross_recovery) ?? 0;
  if (gross <= 0) throw badRequest('gross_recovery must be a positive number');
  // Only an empty date means today; one that was typed but can't be read is refused.
  const date = isEmptyField(fields.recovery_date) ? todayLocal() : readDate(fields.recovery_date);
  if (date === null) throw badRequest('recovery_date must be a day such as 2027-03-31');
  // Locks the matter before its open costs are read. Two settlements recorded at once for one
  // matter go one after the other, so the second finds the bills that the first has claimed.
  const matter = await readSettledMatter(client, companyId, matterId);
  const open = await readOpenCosts(client, matterId);
  // The usual figure is all open costs, which may be more than the gross: with $12,000 open and
  // $10,000 recovered, the check below refuses until a lower amount is typed.
  const costs = readTyped(
    fields.case_costs_reimbursed,
    open.reduce((sum, cost) => sum + cost.cents, 0),
  );
  // The -1 that readTyped gives for an unreadable amount fails here too.
  if (!(costs >= 0 && costs <= gross))
    throw badRequest('case_costs_reimbursed must be between 0 and the gross recovery');
  const percent = matter.contingency_percent ?? '0';
  const fee = readTyped(fields.firm_fee, sumPercentages([{ cents: gross - costs, percent }]));
  if (!(fee >= 0 && costs + fee <= gross)) throw badRequest('firm_fee plus costs cannot exceed the gross recovery');
  // The net is the remainder, not a rounded share, so costs, fee and net add up to the gross to
  // the cent. distributeRecovery relies on that for a journal that balances.
  const net = gross - costs - fee;
  const recovery = await insertRow<Recovery>(client, 'contingency_recoveries', companyId, {
    matter_id: matterId,
    recovery_date: date,
    gross_recovery: centsToDecimal(gross),
    case_costs_reimbursed: centsToDecimal(costs),
    firm_fee: centsToDecimal(fee),
    client_net: centsToDecimal(net),
    notes: readText(fields.notes),
    created_by: userId,
  });
  // Needs the id of the new row. The bills chosen now are the ones that holdCosts locks and tests
  // when the money is paid out.
  await rememberCosts(client, recovery.id, open, costs);
  const amounts = `gross $${centsToDecimal(gross)}, costs $${centsToDecimal(costs)}, fee $${centsToDecimal(fee)}`;
  const summary = `Recovery on ${matter.matter_number}: ${amounts} (${Number(percent)}%), client net $${centsToDecimal(net)}`;
  auditChange(client, companyId, actor, 'contingency_recovery', recovery.id, 'create', summary);
  return { ...recovery, contingency_percent: Number(percent), customer_name: matter.customer_name };
}

/** What was typed, or what the program works out. An unreadable amount is below every rule. */
const readTyped = (value: unknown, usual: number): number => (isEmptyField(value) ? usual : (readCents(value) ?? -1));

async function readSettledMatter(client: Transaction, companyId: number, id: number): Promise<SettledMatter> {
  const { rows } = await client.query<SettledMatter>(
    `SELECT matter.id, matter_number, billing_method, contingency_percent, customer_name
     FROM matters matter JOIN customers customer ON customer.id = customer_id
     WHERE matter.id = $1 AND matter.company_id = $2 FOR NO KEY UPDATE OF matter`,
    [id, companyId],
  );
  const [matter] = rows;
  if (!matter) throw notFound('Matter not found');
  if (!['contingency', 'hybrid'].includes(matter.billing_method))
    throw new Refusal(
      422,
      `Matter ${matter.matter_number} is billed ${matter.billing_method}, not contingency/hybrid.`,
    );
  return matter;
}

interface OpenCost {
  id: number;
  cents: number;
}

/**
 * Hard costs that nobody has given back, the oldest first. What another settlement of the matter waits to give back is its
 * own, unless that can't be distributed any more.
 */
async function readOpenCosts(client: Transaction, matterId: number): Promise<OpenCost[]> {
  // A pending settlement reserves its bills only while none of them has gone onto an invoice,
  // since holdCosts would refuse it after that. If it holds bills 5 and 6 and 6 is invoiced, it no
  // longer keeps 5 from a new settlement. The sort by date decides which bills rememberCosts
  // covers first.
  const { rows } = await client.query<{ id: number; cost: string }>(
    `SELECT id, ${billCostSql} AS cost FROM bills bill
     WHERE matter_id = $1 AND cost_type = 'hard' AND ${isOpenCostSql} AND NOT EXISTS (
       SELECT FROM contingency_recovery_costs own JOIN contingency_recoveries recovery ON recovery.id = own.recovery_id
       WHERE own.bill_id = bill.id AND recovery.status = 'pending' AND NOT EXISTS (
         SELECT FROM contingency_recovery_costs other JOIN bills ON bills.id = other.bill_id
         WHERE other.recovery_id = recovery.id AND billed_on_invoice_id IS NOT NULL
       )
     )
     ORDER BY bill_date, id`,
    [matterId],
  );
  return rows.map(({ id, cost }) => ({ id, cents: toCents(cost)! }));
}

/** A typed amount gives back the oldest costs that it covers whole. */
async function rememberCosts(
  client: Transaction,
  recoveryId: number,
  open: readonly OpenCost[],
  cents: number,
): Promise<void> {
  // The filter counts down as it goes, so the order of the open costs matters. With $1,000 and
  // costs of 600, 500 and 300, it takes 600, skips 500 because only 400 is left, and takes 300.
  // The last $100 has no bill, and linesOfCosts later credits it to costs advanced.
  let left = cents;
  const covered = open.filter((cost) => {
    if (cost.cents === 0 || cost.cents > left) return false;
    left -= cost.cents;
    return true;
  });
  // The two arrays pair up by position and so must come from the same list. If no bill is covered
  // they are empty and no row is inserted.
  await client.query(
    `INSERT INTO contingency_recovery_costs (recovery_id, bill_id, amount)
     SELECT $1, bill_id, amount FROM unnest($2::integer[], $3::numeric[]) AS cost (bill_id, amount)`,
    [recoveryId, covered.map(({ id }) => id), covered.map((cost) => centsToDecimal(cost.cents))],
  );
}

/**
 * A matter id that can't be read becomes 0 instead of null, because null would lift the filter and
 * list the settlements of every matter.
 */
export async function listRecoveries(companyId: number, matterId: string | undefined): Promise<ListedRecovery[]> {
  const { rows } = await query<ListedRecovery>(
    `SELECT recovery.*, matter_number, matter_name, contingency_percent::float8 AS contingency_percent, customer_name
     FROM contingency_recoveries recovery
       JOIN matters matter ON matter.id = matter_id
       JOIN customers customer ON customer.id = matter.customer_id
     WHERE recovery.company_id = $1 AND ($2::integer IS NULL OR matter_id = $2)
     ORDER BY recovery_date DESC, recovery.id DESC`,
    [companyId, matterId ? (readId(matterId) ?? 0) : null],
  );
  return rows;
}
