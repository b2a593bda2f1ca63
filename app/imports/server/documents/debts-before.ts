// Who owed what before the history begins: as documents of lists say it, and as payments tell that no document of the history
// has taken.
import { toCents } from '../../../frame/common/money.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { unappliedVendorPaymentsAllSql } from '../../../parties/server/unapplied-payments.ts';
import { openingBalanceType } from '../batches/migration-date.ts';
import type { PartyType } from '../finders/parties.ts';
import { isMigratedSql } from './imported-lines.ts';
import { isLooseSql } from './listed-documents.ts';
import { type CustomerMoney, isCredit, lineOfPaymentSql, type VendorMoney } from './paying.ts';
import { isVendorCreditType } from './source-types.ts';

export interface OlderDebt {
  kind: PartyType;
  partyId: number;
  batchId: number;
  /** More owed above 0, less below. */
  cents: number;
  /** The document that a list has brought; without one it is made for the money that paid it. */
  listed: { table: 'invoices' | 'bills' | 'customer_payments'; id: number } | null;
  paidBy: readonly UnusedMoney[];
}

/** What each customer owed and each vendor was owed on the migration date, in cents by id, and the import that tells it. */
export interface BalancesBefore extends Record<PartyType, Record<string, number>> {
  batchId: number;
}

/** The account on which the debts stand, which the opening balance gives to nobody, and whose they were. */
export interface FoundDebts {
  accountId: number;
  debts: readonly OlderDebt[];
}

/** Null when the opening balance leaves nothing to be given to anybody. */
export async function findOlderDebts(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  accountIds: readonly number[],
  day: string,
  before: BalancesBefore | null,
): Promise<FoundDebts | null> {
  const place = await findUnassigned(client, companyId, kind, accountIds);
  if (!place) return null;
  const listed = await readListedDebts(client, companyId, kind, day);
  const money = await readUnusedMoney(client, companyId, kind, day);
  const rest = before && (await restOf(client, companyId, kind, place, listed, money, before));
  const known = listed.reduce((sum, debt) => sum + debt.cents, 0);
  const others = rest ?? debtsBehind(kind, money, Math.max(place.cents - known, 0));
  return { accountId: place.accountId, debts: [...listed, ...others] };
}

/** The account whose opening balance names nobody, and how much of it is left. */
async function findUnassigned(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  accountIds: readonly number[],
): Promise<{ accountId: number; cents: number } | null> {
  const { rows } = await client.query<{ account_id: number; amount: string }>(
    `SELECT account_id, sum(CASE WHEN $4 = 'customer' THEN debit - credit ELSE credit - debit END) AS amount
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND transaction_type = $2 AND account_id = ANY ($3)
       AND line.entity_id IS NULL AND NOT is_voided
     GROUP BY account_id ORDER BY amount DESC LIMIT 1`,
    [companyId, openingBalanceType, accountIds, kind],
  );
  return rows[0] ? { accountId: rows[0].account_id, cents: toCents(rows[0].amount)! } : null;
}

/** What was open on the migration date, of the documents that were written until then. */
async function readListedDebts(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  day: string,
): Promise<OlderDebt[]> {
  const ofCustomers = `
    SELECT 'invoices' AS "table", id, customer_id AS party_id, import_batch_id AS batch_id, total_amount - (
      SELECT COALESCE(sum(amount_applied), 0) FROM customer_payment_applications application
      JOIN customer_payments payment ON payment.id = payment_id
      WHERE invoice_id = invoices.id AND NOT is_reversed AND payment.payment_date <= $2
    ) AS amount
    FROM invoices WHERE company_id = $1 AND invoice_date <= $2 AND ${isLooseSql}
    UNION ALL
    SELECT 'customer_payments', id, customer_id, import_batch_id, (
      SELECT COALESCE(sum(amount_applied), 0) FROM customer_payment_applications application
      JOIN invoices invoice ON invoice.id = invoice_id
      WHERE payment_id = payment.id AND NOT is_reversed AND invoice_date <= $2
    ) - payment_amount
    FROM customer_payments payment WHERE company_id = $1 AND payment_date <= $2 AND ${isLooseSql} AND voided_at IS NULL`;
  const ofVendors = `
    SELECT 'bills' AS "table", id, vendor_id AS party_id, import_batch_id AS batch_id, total_amount - (
      SELECT COALESCE(sum(amount), 0) FROM bill_payments WHERE bill_id = bills.id AND transaction_id IS NULL
    ) AS amount
    FROM bills WHERE company_id = $1 AND bill_date <= $2 AND ${isLooseSql}`;
  const { rows } = await client.query(
    `SELECT * FROM (${kind === 'customer' ? ofCustomers : ofVendors}) debt WHERE amount <> 0 ORDER BY "table", id`,
    [companyId, day],
  );
  return rows.map(({ table, id, party_id, batch_id, amount }) => ({
    ...{ kind, partyId: party_id, batchId: batch_id, cents: toCents(amount)! },
    ...{ listed: { table, id }, paidBy: [] },
  }));
}

type UnusedMoney = (CustomerMoney | VendorMoney) & { batch_id: number };

/** Payments of the history that no document of the history has taken. */
async function readUnusedMoney(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  day: string,
): Promise<UnusedMoney[]> {
  const { rows } =
    kind === 'customer'
      ? await client.query(
          `SELECT payment.id, customer_id AS party_id, payment_date AS date, unapplied_amount AS amount,
             payment_method AS method, import_batch_id AS batch_id, ${lineOfPaymentSql} AS line_id
           FROM customer_payments payment
           WHERE company_id = $1 AND import_batch_id IS NOT NULL AND unapplied_amount > 0 AND payment_date > $2
             AND voided_at IS NULL AND customer_id IS NOT NULL
             AND NOT EXISTS (SELECT FROM customer_payment_applications WHERE payment_id = payment.id AND is_reversed)
           ORDER BY payment_date, payment.id`,
          [companyId, day],
        )
      : await client.query(
          `SELECT waiting.transaction_id AS id, waiting.transaction_id, vendor_id AS party_id, entry.transaction_date AS date,
             unapplied AS amount, entry.transaction_type AS type, entry.reference_number AS reference,
             import_batch_id AS batch_id
           FROM (${unappliedVendorPaymentsAllSql()}) waiting JOIN transactions entry ON entry.id = waiting.transaction_id
           WHERE vendor_id IS NOT NULL AND ${isMigratedSql()} AND entry.transaction_date > $2
           ORDER BY entry.transaction_date, entry.id`,
          [companyId, day],
        );
  const isPayment = (row: { method?: string | null; type?: string | null }) =>
    kind === 'customer' ? !isCredit(row.method ?? null) : !isVendorCreditType(row.type ?? null);
  return rows.filter(isPayment).map((row) => ({ ...row, cents: toCents(row.amount)!, isPayment: true }));
}

/** Whoever has paid more than the history bills has paid an older debt, as far as the opening balance holds one. */
function debtsBehind(kind: PartyType, money: readonly UnusedMoney[], available: number): OlderDebt[] {
  const debts: OlderDebt[] = [];
  let left = available;
  for (const ofParty of Map.groupBy(money, (each) => `${each.party_id} ${each.batch_id}`).values()) {
    const paidBy = ofParty.flatMap((each) => {
      const cents = Math.min(each.cents, left);
      left -= cents;
      return cents > 0 ? [{ ...each, cents }] : [];
    });
    const { party_id: partyId, batch_id: batchId } = ofParty[0]!;
    const cents = paidBy.reduce((sum, each) => sum + each.cents, 0);
    if (cents > 0) debts.push({ kind, partyId, batchId, cents, listed: null, paidBy });
  }
  return debts;
}

/**
 * Lists that add up to the opening balance know whose each cent of it was, also of what was no invoice or bill. Null when they
 * begin too late for that.
 */
async function restOf(
  client: Transaction,
  companyId: number,
  kind: PartyType,
  { accountId, cents: unassigned }: { accountId: number; cents: number },
  listed: readonly OlderDebt[],
  money: readonly UnusedMoney[],
  before: BalancesBefore,
): Promise<OlderDebt[] | null> {
  const { rows } = await client.query<{ party_id: number; amount: string }>(
    `SELECT line.entity_id AS party_id, sum(CASE WHEN $4 = 'customer' THEN debit - credit ELSE credit - debit END) AS amount
     FROM transactions entry JOIN transaction_entries line ON line.transaction_id = entry.id
     WHERE entry.company_id = $1 AND ${isMigratedSql()} AND transaction_type = $2 AND account_id = $3
       AND line.entity_id IS NOT NULL AND NOT is_voided
     GROUP BY line.entity_id`,
    [companyId, openingBalanceType, accountId, kind],
  );
  const left = new Map(Object.entries(before[kind]).map(([id, cents]) => [Number(id), cents]));
  const take = (partyId: number, cents: number) => left.set(partyId, (left.get(partyId) ?? 0) - cents);
  for (const { party_id, amount } of rows) take(party_id, toCents(amount)!);
  const sum = [...left.values()].reduce((total, cents) => total + cents, 0);
  if (sum !== unassigned) return null;
  for (const debt of listed) take(debt.partyId, debt.cents);
  return [...left]
    .filter(([, cents]) => cents !== 0)
    .map(([partyId, cents]) => {
      const own = money.filter((each) => each.party_id === partyId);
      const [paid] = debtsBehind(kind, own, Math.max(cents, 0));
      const paidBy = paid?.paidBy ?? [];
      return { kind, partyId, batchId: before.batchId, cents, listed: null, paidBy };
    });
}
