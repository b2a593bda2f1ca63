// What lies in Undeposited Funds until somebody takes it to the bank: payments of customers, and sales that were paid at once.
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { findUndepositedFunds } from './undeposited-funds.ts';

/** The ids that a deposit is made of. */
export interface ChosenMoney {
  payments: readonly number[];
  receipts: readonly number[];
}

/** A payment or a sales receipt, under the names that payments have. */
export interface DepositedMoney {
  source: MoneySource;
  id: number;
  payment_number: string;
  payment_method: string | null;
  reference_number: string | null;
  /** Dollars that the bank gets: a gateway has kept its fee already. */
  deposited_amount: string;
  deposit_to_account_id: number;
  customer_id: number | null;
  bank_deposit_id: number | null;
  is_void: boolean;
}

interface MoneySource {
  key: keyof ChosenMoney;
  word: string;
  table: string;
  columns: string;
}

/** What a sales receipt has brought to its account. */
export const receiptDollars = 'COALESCE(base_currency_total, total_amount) - gateway_fee';

/** In the order in which they are locked. */
const sources: readonly MoneySource[] = [
  {
    key: 'payments',
    word: 'Payment',
    table: 'customer_payments',
    columns: `payment_number, payment_method, reference_number, deposited_amount, deposit_to_account_id,
      voided_at IS NOT NULL AS is_void`,
  },
  {
    key: 'receipts',
    word: 'Sales receipt',
    table: 'sales_receipts',
    columns: `receipt_number AS payment_number, payment_method, NULL AS reference_number,
      ${receiptDollars} AS deposited_amount, deposit_account_id AS deposit_to_account_id, FALSE AS is_void`,
  },
];

/**
 * Locks what is chosen and what the deposit holds already. Answers what of it stays there, what is new, and what is to wait
 * again; refuses money that doesn't wait.
 */
export async function holdMoney(
  client: Transaction,
  companyId: number,
  chosen: ChosenMoney,
  depositId: number | null = null,
): Promise<Record<'kept' | 'added' | 'left', DepositedMoney[]>> {
  const held = { kept: [] as DepositedMoney[], added: [] as DepositedMoney[], left: [] as DepositedMoney[] };
  for (const source of sources) {
    const wanted = new Set(chosen[source.key]);
    const { rows } = await client.query<DepositedMoney>(
      `SELECT id, customer_id, bank_deposit_id, ${source.columns} FROM ${source.table}
       WHERE company_id = $1 AND (id = ANY ($2) OR bank_deposit_id = $3) ORDER BY id FOR NO KEY UPDATE`,
      [companyId, [...wanted], depositId],
    );
    const found = rows.map((money) => ({ ...money, source }));
    const [stays, goes] = [found.filter(({ id }) => wanted.has(id)), found.filter(({ id }) => !wanted.has(id))];
    if (stays.length < wanted.size) throw notFound(`${source.word} not found`);
    const isInside = (money: DepositedMoney) => depositId !== null && money.bank_deposit_id === depositId;
    held.kept.push(...stays.filter(isInside));
    held.added.push(...stays.filter((money) => !isInside(money)));
    held.left.push(...goes);
  }
  await requireWaiting(client, companyId, held.added);
  return held;
}

async function requireWaiting(client: Runner, companyId: number, money: readonly DepositedMoney[]): Promise<void> {
  const waitingIn = await findUndepositedFunds(client, companyId);
  const other = money.find(
    (each) => each.is_void || each.bank_deposit_id !== null || each.deposit_to_account_id !== waitingIn,
  );
  if (other) throw badRequest(`${other.source.word} ${other.payment_number} is not waiting to be deposited any more`);
}

export async function putIntoDeposit(
  client: Transaction,
  companyId: number,
  depositId: number,
  money: readonly DepositedMoney[],
): Promise<void> {
  const paymentIds = await move(client, money, depositId);
  await client.query(
    'INSERT INTO bank_deposit_items (company_id, deposit_id, payment_id) SELECT $1, $2, unnest($3::integer[])',
    [companyId, depositId, paymentIds],
  );
}

export async function takeOutOfDeposit(client: Transaction, money: readonly DepositedMoney[]): Promise<void> {
  const paymentIds = await move(client, money, null);
  await client.query('DELETE FROM bank_deposit_items WHERE payment_id = ANY ($1)', [paymentIds]);
}

/** Answers the ids of the payments among them, of which deposits keep a list. */
async function move(
  client: Transaction,
  money: readonly DepositedMoney[],
  depositId: number | null,
): Promise<number[]> {
  const idsOf = (source: MoneySource) => money.filter((each) => each.source === source).map(({ id }) => id);
  for (const source of sources)
    await client.query(`UPDATE ${source.table} SET bank_deposit_id = $1, updated_at = now() WHERE id = ANY ($2)`, [
      depositId,
      idsOf(source),
    ]);
  return idsOf(sources[0]!);
}
