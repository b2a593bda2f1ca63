// Money that clients pay up front, and what of it was drawn for work. A record beside the ledger: nothing here posts.

import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import type { Retainer, RetainerMove } from '../../common/retainers.ts';

/**
 * Both filters are optional: a null parameter switches its condition off, and the casts in the SQL
 * give Postgres a type for a parameter that is null. The company condition always applies.
 * Retainers created at the same moment are put in order by id, so the list comes back in the same
 * order each time.
 */
export async function listRetainers(
  companyId: number,
  { customer_id, status }: Record<string, string | undefined>,
): Promise<Retainer[]> {
  // A customer filter that readId can't read becomes 0 instead of null. Ids come from a SERIAL
  // column that counts from 1, so such a filter finds nothing; null would have listed the
  // retainers of every customer in the company. An empty status is different: it turns into null
  // and means no filter.
  const { rows } = await query<Retainer>(
    `SELECT retainer.*, customer_name, email AS customer_email
     FROM client_retainers retainer JOIN customers customer ON customer.id = customer_id
     WHERE retainer.company_id = $1 AND ($2::integer IS NULL OR customer_id = $2) AND ($3::text IS NULL OR status = $3)
     ORDER BY retainer.created_at DESC, retainer.id DESC`,
    [companyId, customer_id ? (readId(customer_id) ?? 0) : null, status || null],
  );
  return rows;
}

/**
 * Checks the body before saveOnce is called, so an incomplete request is refused before anything
 * is written. The retainer starts with no money in it: the insert leaves out balance and the two
 * totals, which the table sets to 0, and retainer_amount is only the agreed sum. Money comes in
 * through moveRetainer.
 */
export function createRetainer(companyId: number, userId: number | null, body: unknown): Promise<Retainer> {
  const fields = fieldsOf(body);
  const customer_id = readId(fields.customer_id);
  const retainer_name = readText(fields.retainer_name);
  const cents = readAmount(fields.retainer_amount);
  // An id of 0 and an empty name are refused like missing ones. The amount is compared with null,
  // because null is how readAmount reports that it could not use the value.
  if (!customer_id || !retainer_name || cents === null) throw badRequest('Customer, name, and amount are required');
  // Fixed before the insert because it fills two columns: the first billing date is the start date
  // itself.
  const start_date = readDate(fields.start_date) ?? todayLocal();
  // The ownership check and the insert use the client that saveOnce hands over, so both belong to
  // the same piece of work. Calling query here instead would step outside it.
  return saveOnce(companyId, body, async (client) => {
    // The foreign key only proves that the customer exists, not that it belongs to this company,
    // so that has to be asked separately and before the insert.
    await requireOwn(client, companyId, { customers: [customer_id] });
    // Only a literal true switches auto_replenish on; the text 'true' or the number 1 leaves it
    // off. Status is not taken from the body here, so a new retainer gets the table's default,
    // 'active'.
    return insertRow<Retainer>(client, 'client_retainers', companyId, {
      customer_id,
      retainer_name,
      retainer_amount: centsToDecimal(cents),
      billing_frequency: readText(fields.billing_frequency) ?? 'monthly',
      auto_replenish: fields.auto_replenish === true,
      replenish_threshold: readThreshold(fields.replenish_threshold),
      start_date,
      next_billing_date: start_date,
      notes: readText(fields.notes),
      created_by: userId,
    });
  });
}

/** Threshold and notes are those of the body, the rest stays where the body is silent. */
export async function changeRetainer(companyId: number, id: number, body: unknown): Promise<Retainer> {
  // Balance and totals are not among the columns changed here, whatever the body holds. They move
  // only together with a row of the history, in moveRetainer.
  const fields = fieldsOf(body);
  // An empty amount and a zero both count as silence. '0.00' becomes 0 as a number, so amount is
  // null and the stored sum stays; '-5' is not 0, so it goes on to readAmount.
  const amount =
    isEmptyField(fields.retainer_amount) || Number(fields.retainer_amount) === 0 ? null : fields.retainer_amount;
  // Null has two meanings from here on: with amount null nothing was asked for, with amount set
  // the value could not be used. The next check needs both variables to tell them apart.
  const cents = amount === null ? null : readAmount(amount);
  if (amount !== null && cents === null) throw badRequest('The amount must be above 0');
  // COALESCE keeps the stored value where the parameter is null. Threshold and notes are assigned
  // without it, so a caller who wants to keep them must send them again. For auto_replenish, false
  // is a real value and is stored, while anything that is not a boolean becomes null and changes
  // nothing.
  const { rows } = await query<Retainer>(
    `UPDATE client_retainers SET retainer_name = COALESCE($3, retainer_name), retainer_amount = COALESCE($4, retainer_amount),
       billing_frequency = COALESCE($5, billing_frequency), auto_replenish = COALESCE($6, auto_replenish),
       status = COALESCE($7, status), replenish_threshold = $8, notes = $9, updated_at = now()
     WHERE id = $1 AND company_id = $2 RETURNING *`,
    [
      id,
      companyId,
      readText(fields.retainer_name),
      cents === null ? null : centsToDecimal(cents),
      readText(fields.billing_frequency),
      typeof fields.auto_replenish === 'boolean' ? fields.auto_replenish : null,
      readText(fields.status),
      readThreshold(fields.replenish_threshold),
      readText(fields.notes),
    ],
  );
  // The id and the company are matched in the same WHERE, so a retainer of another company gets
  // the same answer as one that does not exist, and in both cases nothing was changed.
  if (!rows[0]) throw notFound('Retainer not found');
  return rows[0];
}

/**
 * A value that readAmount can't use becomes null, which the column accepts, so a bad threshold is
 * stored as none and not refused as a bad amount is. The sum travels as decimal text to fit the
 * DECIMAL column without passing through a floating-point number.
 */
function readThreshold(value: unknown): string | null {
  const cents = readAmount(value);
  return cents === null ? null : centsToDecimal(cents);
}

/**
 * The keys are more than labels: they are the type that moveRetainer accepts and the value stored
 * in transaction_type. A further key would be accepted by the compiler at once, but changeBalance
 * treats everything that is not a deposit as drawn, and checks the balance only for 'draw'.
 */
const moves = {
  deposit: { refusal: 'Deposit amount must be greater than 0', usual: 'Retainer deposit', said: 'deposited to' },
  draw: { refusal: 'Draw amount must be greater than 0', usual: 'Retainer draw-down', said: 'drawn from' },
} as const;

/** Pays in, or draws what was paid in before. */
export function moveRetainer(
  companyId: number,
  userId: number | null,
  id: number,
  type: keyof typeof moves,
  body: unknown,
): Promise<{ id: number; success: true; message: string }> {
  // The order inside is: read the amount, check the invoice, change the balance, write the history
  // row. Each step that can refuse comes before the history row, so a refused draw leaves no trace
  // there.
  const fields = fieldsOf(body);
  const { refusal, usual, said } = moves[type];
  const cents = readAmount(fields.amount);
  // The wording depends on the direction, so the refusal is looked up by type. This happens before
  // saveOnce, so no work is started for an unusable amount.
  if (cents === null) throw badRequest(refusal);
  const amount = centsToDecimal(cents);
  // The body alone does not say which retainer is meant or which way the money goes. A deposit of
  // 50 to one retainer and a draw of 50 from another could carry equal bodies, so id and type are
  // added to what saveOnce receives. They come last in the spread and therefore win over fields of
  // the same name in the body.
  return saveOnce(companyId, { ...fields, id, type }, async (client) => {
    // Only a draw is made for an invoice. One that is sent with a deposit is dropped without a
    // refusal.
    const invoice_id = type === 'draw' ? readReference(fields.invoice_id) : null;
    // Looks at the invoice only. Whether the retainer belongs to the company is settled in
    // changeBalance, whose SELECT asks for both.
    await requireOwn(client, companyId, { invoices: [invoice_id] });
    // Has to run before the insert: it locks the retainer and throws when the retainer is missing
    // or holds too little.
    await changeBalance(client, companyId, id, type, cents);
    const description = readText(fields.description) ?? usual;
    // The amount is positive for both directions; transaction_type alone tells whether it was
    // added or taken. Whoever sums up the history must give draws their minus sign.
    const move = { retainer_id: id, transaction_type: type, amount, description, invoice_id, created_by: userId };
    // Written through the same client as the balance, so that the running figures and the history
    // agree.
    await insertRow(client, 'retainer_transactions', companyId, move);
    return { id, success: true as const, message: `$${amount} ${said} retainer` };
  });
}

/**
 * Locks the retainer's row, checks a draw against what is there, then moves the balance and the
 * matching total in one UPDATE. It must be given the caller's transaction, since the lock lasts
 * only until that transaction ends.
 */
async function changeBalance(
  client: Transaction,
  companyId: number,
  id: number,
  type: keyof typeof moves,
  cents: number,
): Promise<void> {
  // The lock makes moves of one retainer wait for each other. With a balance of 100.00 and two
  // draws of 60.00 at once, the second waits, then reads 40.00 and is refused; without the lock
  // both could read 100.00. NO KEY is enough because the id does not change, and it lets rows that
  // refer to this retainer be inserted meanwhile.
  const { rows } = await client.query<{ balance: string }>(
    'SELECT balance FROM client_retainers WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Retainer not found');
  const { balance } = rows[0];
  // Compared in whole cents, so no rounding of fractions can decide it. Drawing exactly the
  // balance is allowed and leaves 0. The column is NOT NULL, which is why the result of toCents is
  // taken as present.
  if (type === 'draw' && cents > toCents(balance)!)
    throw badRequest(`Insufficient retainer balance. Available: $${balance}`);
  // One of the two is always 0, so a single UPDATE serves both directions. A deposit of 2500 cents
  // gives [2500, 0]: balance and total_collected rise by 25.00 and total_drawn stays.
  const [paidIn, drawn] = type === 'deposit' ? [cents, 0] : [0, cents];
  // Whatever is added to the balance is added to total_collected, and whatever is taken from it is
  // added to total_drawn. As all three start at 0, the balance stays equal to collected minus
  // drawn. The id is enough in the WHERE, because the SELECT above has already matched the company
  // and holds the row.
  await client.query(
    `UPDATE client_retainers SET balance = balance + $2::numeric - $3::numeric, total_collected = total_collected + $2::numeric,
       total_drawn = total_drawn + $3::numeric, updated_at = now() WHERE id = $1`,
    [id, centsToDecimal(paidIn), centsToDecimal(drawn)],
  );
}

/**
 * An unknown retainer, or one of another company, gives an empty list and not a refusal, because
 * only the moves are looked up.
 */
export async function listRetainerMoves(companyId: number, id: number): Promise<RetainerMove[]> {
  // The LEFT JOIN keeps moves without a user: created_by is emptied when a user is deleted, and an
  // inner join would then hide the money that user moved. Such a move has a null username. The id
  // settles the order of moves with the same time.
  const { rows } = await query<RetainerMove>(
    `SELECT move.*, username FROM retainer_transactions move LEFT JOIN users ON users.id = move.created_by
     WHERE move.company_id = $1 AND retainer_id = $2 ORDER BY move.created_at DESC, move.id DESC`,
    [companyId, id],
  );
  return rows;
}
