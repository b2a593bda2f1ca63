// One list of payments across all connections of a company. A shop names the payment of its order, and so does the service that
// took the money: whoever comes second posts no sale, and payouts find where the money lies.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';

export interface ListedPayment {
  id: number;
  /** Null for sales of something that is no connection. */
  connection_id: number | null;
  /** Its sale is in the books. Until then it is only known by a refund. */
  is_sold: boolean;
  is_itemized: boolean;
  /** The entry of its sale; null once somebody has deleted that, and for money that is booked elsewhere. */
  transaction_id: number | null;
  /** Where the money lies until it is paid out. */
  account_id: number | null;
  cents: number;
  /** The connection to the service that holds the money, where it has told of it. */
  holder_id: number | null;
  /** What that keeps of it. */
  unbookedFeeCents: number | null;
  /** What was booked with the sale as kept, by whomever: no payout brings it, and none books it again. */
  bookedFeeCents: number;
  available_on: string | null;
  is_paid_out: boolean;
  refunds: ListedRefund[];
}

export interface ListedRefund {
  connection_id: number | null;
  cents: number;
  /** Among the equal ones that this connection has reported: the second is everybody's second. */
  place: number;
  is_itemized: boolean;
  transaction_id: number | null;
  isNew?: true;
}

/** Whoever records sales of outside services takes turns in the company, before anything else is locked. */
export async function takeConnectorTurn(client: Transaction, companyId: number): Promise<void> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('sales of outside services'), $1)", [companyId]);
}

/** The payments behind these names, by name. Read in one's turn, and written back with `keepPayments`. */
export async function findPayments(
  client: Runner,
  companyId: number,
  names: readonly string[],
): Promise<Map<string, ListedPayment>> {
  if (names.length === 0) return new Map();
  const { rows } = await client.query<PaymentRow & { name: string }>(
    `SELECT name, ${paymentColumns} FROM integration_payment_names name JOIN integration_payments payment ON payment.id = payment_id
     WHERE name.company_id = $1 AND name = ANY ($2)`,
    [companyId, names],
  );
  const payments = await withRefunds(client, rows);
  return new Map(rows.map(({ name, id }) => [name, payments.get(id)!]));
}

/** What a service holds and may have paid out by that day. */
export async function findWaitingPayments(
  client: Runner,
  connectionId: number,
  day: string,
): Promise<(ListedPayment & { names: string[] })[]> {
  const { rows } = await client.query<PaymentRow & { names: string[] }>(
    `SELECT ${paymentColumns}, ARRAY(SELECT name FROM integration_payment_names WHERE payment_id = payment.id) AS names
     FROM integration_payments payment
     WHERE holder_id = $1 AND paid_out_at IS NULL AND is_sold AND available_on <= $2 ORDER BY id`,
    [connectionId, day],
  );
  return rows.map((row) => ({ ...paymentOf(row), names: row.names }));
}

interface PaymentRow extends Omit<ListedPayment, 'cents' | 'unbookedFeeCents' | 'bookedFeeCents' | 'refunds'> {
  amount: string;
  unbooked_fee: string | null;
  booked_fee: string;
}

const paymentColumns = `payment.id, connection_id, is_sold, is_itemized, transaction_id, account_id, amount, holder_id,
  unbooked_fee, booked_fee, available_on, paid_out_at IS NOT NULL AS is_paid_out`;

const paymentOf = ({ amount, unbooked_fee, booked_fee, ...row }: PaymentRow): ListedPayment => ({
  ...row,
  cents: toCents(amount)!,
  unbookedFeeCents: toCents(unbooked_fee),
  bookedFeeCents: toCents(booked_fee)!,
  refunds: [],
});

async function withRefunds(client: Runner, rows: readonly PaymentRow[]): Promise<Map<number, ListedPayment>> {
  const payments = new Map(rows.map((row) => [row.id, paymentOf(row)]));
  if (payments.size === 0) return payments;
  const { rows: refunds } = await client.query<Omit<ListedRefund, 'cents'> & { payment_id: number; amount: string }>(
    `SELECT payment_id, connection_id, amount, place, is_itemized, transaction_id FROM integration_payment_refunds
     WHERE payment_id = ANY ($1) ORDER BY place`,
    [[...payments.keys()]],
  );
  for (const { payment_id, amount, ...refund } of refunds)
    payments.get(payment_id)!.refunds.push({ ...refund, cents: toCents(amount)! });
  return payments;
}

/** Payments that nobody has named yet, with the ids that they will have. */
export async function newPayments(
  client: Runner,
  connectionId: number | null,
  count: number,
): Promise<ListedPayment[]> {
  if (count === 0) return [];
  const { rows } = await client.query<{ id: string }>(
    "SELECT nextval('integration_payments_id_seq') AS id FROM generate_series(1, $1)",
    [count],
  );
  return rows.map(({ id }) => ({
    id: Number(id),
    connection_id: connectionId,
    is_sold: false,
    is_itemized: false,
    transaction_id: null,
    account_id: null,
    cents: 0,
    holder_id: null,
    unbookedFeeCents: null,
    bookedFeeCents: 0,
    available_on: null,
    is_paid_out: false,
    refunds: [],
  }));
}

/** Writes new payments and changed ones with the names that lead to them. */
export async function keepPayments(
  client: Runner,
  companyId: number,
  payments: ReadonlyMap<string, ListedPayment>,
): Promise<void> {
  const kept = [...new Set(payments.values())];
  if (kept.length === 0) return;
  const rows = kept.map(({ refunds: _, cents, unbookedFeeCents, bookedFeeCents, ...payment }) => ({
    ...payment,
    amount: centsToDecimal(cents),
    unbooked_fee: unbookedFeeCents === null ? null : centsToDecimal(unbookedFeeCents),
    booked_fee: centsToDecimal(bookedFeeCents),
  }));
  await client.query(
    `INSERT INTO integration_payments (id, company_id, connection_id, is_sold, is_itemized, transaction_id, account_id, amount,
       holder_id, unbooked_fee, booked_fee, available_on)
     SELECT id, $1, connection_id, is_sold, is_itemized, transaction_id, account_id, amount, holder_id, unbooked_fee,
       booked_fee, available_on
     FROM json_populate_recordset(NULL::integration_payments, $2) ORDER BY id
     ON CONFLICT (id) DO UPDATE SET connection_id = excluded.connection_id, is_sold = excluded.is_sold,
       is_itemized = excluded.is_itemized, transaction_id = excluded.transaction_id, account_id = excluded.account_id,
       amount = excluded.amount, holder_id = excluded.holder_id, unbooked_fee = excluded.unbooked_fee,
       booked_fee = excluded.booked_fee, available_on = excluded.available_on`,
    [companyId, JSON.stringify(rows)],
  );
  await client.query(
    `INSERT INTO integration_payment_names (company_id, name, payment_id)
     SELECT $1, name, payment_id FROM unnest($2::text[], $3::integer[]) AS named (name, payment_id) ORDER BY name
     ON CONFLICT DO NOTHING`,
    [companyId, [...payments.keys()], [...payments.values()].map((payment) => payment.id)],
  );
  const refunds = kept.flatMap(({ id, refunds }) =>
    refunds
      .filter((refund) => refund.isNew)
      .map(({ cents, ...refund }) => ({ ...refund, payment_id: id, amount: centsToDecimal(cents) })),
  );
  if (refunds.length === 0) return;
  await client.query(
    `INSERT INTO integration_payment_refunds
       (company_id, payment_id, connection_id, amount, place, is_itemized, transaction_id)
     SELECT $1, payment_id, connection_id, amount, place, is_itemized, transaction_id
     FROM json_populate_recordset(NULL::integration_payment_refunds, $2)`,
    [companyId, JSON.stringify(refunds)],
  );
}

/** Of equal refunds the n-th is the same one, whoever reports it. Answers this connection's next one, and its twin if there is one. */
export function nextRefund(
  { refunds }: ListedPayment,
  connectionId: number | null,
  cents: number,
): { place: number; twin: ListedRefund | undefined } {
  const equal = refunds.filter((refund) => refund.cents === cents);
  const place = equal.filter((refund) => refund.connection_id === connectionId).length;
  return { place, twin: equal.find((refund) => refund.place === place && refund.connection_id !== connectionId) };
}
