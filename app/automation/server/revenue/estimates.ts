// Estimates of what may still change the price of a contract, such as bonuses and rebates. A part of each is withheld.
import { readCents, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { refuseIfChanged } from '../../../frame/server/rows.ts';
import {
  considerationTypes,
  estimationMethods,
  type VariableConsideration,
} from '../../common/revenue/modifications.ts';
import { holdContract } from './planning.ts';

/**
 * Shared by changeEstimate and deleteEstimate. Both also give it for an estimate that exists under
 * another contract.
 */
const noEstimate = 'Variable consideration not found';

export async function listEstimates(client: Runner, contractId: number): Promise<VariableConsideration[]> {
  const { rows } = await client.query<VariableConsideration>(
    'SELECT * FROM variable_consideration WHERE contract_id = $1 ORDER BY id',
    [contractId],
  );
  return rows;
}

export function createEstimate(companyId: number, contractId: number, body: unknown): Promise<VariableConsideration> {
  const fields = fieldsOf(body);
  // contractId is added to the fields, so the same body sent for two contracts does not look like
  // one request repeated.
  return saveOnce(companyId, { ...fields, contractId }, async (client) => {
    // The insert below names the contract but not the company, so this call has to come first: it
    // is the one step here that gets both ids together.
    await holdContract(client, companyId, contractId);
    const { rows } = await client.query<VariableConsideration>(
      `INSERT INTO variable_consideration (contract_id, ${estimateColumns}) VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
       RETURNING *`,
      [contractId, ...(await readEstimate(client, companyId, contractId, fields))],
    );
    return rows[0]!;
  });
}

/** An empty field keeps what is stored. */
export function changeEstimate(
  companyId: number,
  contractId: number,
  id: number,
  body: unknown,
): Promise<VariableConsideration> {
  // Emptied fields drop out before the merge, so an empty constraint_pct leaves the stored
  // percentage and does not fetch the company's usual one.
  const given = Object.entries(fieldsOf(body)).filter(([, value]) => !isEmptyField(value));
  return transaction(async (client) => {
    await holdContract(client, companyId, contractId);
    const { rows: stored } = await client.query<Omit<VariableConsideration, 'updated_at'> & { updated_at: Date }>(
      'SELECT * FROM variable_consideration WHERE id = $1 AND contract_id = $2',
      [id, contractId],
    );
    if (!stored[0]) throw notFound(noEstimate);
    // The check gets the row as stored, before anything from the body is merged into it.
    refuseIfChanged(stored[0], fieldsOf(body).updated_at);
    // The merged fields go through readEstimate as a whole, so the amount that counts is worked
    // out again whichever field changed. With 1000.00 stored at 20 percent, sending only a
    // constraint_pct of 50 turns 800.00 into 500.00. Other keys of the body have no effect,
    // because readEstimate picks its own.
    const fields = { ...stored[0], ...Object.fromEntries(given) };
    const { rows } = await client.query<VariableConsideration>(
      `UPDATE variable_consideration SET (${estimateColumns}, updated_at) = ($2, $3, $4, $5, $6, $7, $8, now())
       WHERE id = $1 RETURNING *`,
      [id, ...(await readEstimate(client, companyId, contractId, fields))],
    );
    return rows[0]!;
  });
}

/**
 * The order is binding: readEstimate returns its values in this order, and the insert and the
 * update number their placeholders from $2 to $8 by it. A further column has to be added in all of
 * these places.
 */
const estimateColumns =
  'obligation_id, consideration_type, estimation_method, estimated_amount, constraint_pct, constraint_amount, notes';

/** The values of these columns. */
async function readEstimate(
  client: Transaction,
  companyId: number,
  contractId: number,
  fields: Record<string, unknown>,
): Promise<unknown[]> {
  const type = readType(fields.consideration_type);
  const method = readMethod(fields.estimation_method);
  const cents = readCents(fields.estimated_amount);
  // Null alone is refused, so an estimate of zero cents gets through.
  if (cents === null) throw badRequest('estimated_amount is required');
  // A given 0 becomes the text 0.00, which is not null, so it stands and does not fall back to the
  // company's percentage.
  const percent = readPercent(fields.constraint_pct) ?? (await usualPercent(client, companyId));
  const obligationId = await readObligationId(client, contractId, fields.obligation_id);
  const notes = readText(fields.notes);
  return [obligationId, type, method, centsToDecimal(cents), percent, constrain(cents, percent), notes];
}

export async function deleteEstimate(client: Runner, contractId: number, id: number): Promise<void> {
  const { rowCount } = await client.query('DELETE FROM variable_consideration WHERE id = $1 AND contract_id = $2', [
    id,
    contractId,
  ]);
  if (rowCount === 0) throw notFound(noEstimate);
}

/** What counts of an estimate of which so many percent are withheld. */
function constrain(cents: number, percent: string): string {
  // Percentages are handled in hundredths, so the whole is 10,000. With 12.5 percent withheld,
  // 10,000 - 1,250 leaves 87.50 percent, and of 1000.00 that is 875.00. The result is the part
  // that counts, not the part withheld.
  const countedPercent = centsToDecimal(10_000 - toCents(percent)!);
  return centsToDecimal(sumPercentages([{ cents, percent: countedPercent }]));
}

function readType(value: unknown): string {
  const type = considerationTypes.find((each) => each === value);
  if (!type) throw badRequest(`consideration_type must be one of: ${considerationTypes.join(', ')}`);
  return type;
}

function readMethod(value: unknown): string | null {
  // Unlike the type, the method may be left out and is then stored as null.
  if (isEmptyField(value)) return null;
  const method = estimationMethods.find((each) => each === value);
  if (!method) throw badRequest('estimation_method must be expected_value or most_likely');
  return method;
}

function readPercent(value: unknown): string | null {
  if (isEmptyField(value)) return null;
  // A percentage has two decimals like an amount, so 12.5 is read as 1250 and written back as
  // 12.50. The range is checked on the value as given, so 100.001 is refused even where rounding
  // would make it 100.00.
  const hundredths = readCents(value);
  if (hundredths === null || Number(value) < 0 || Number(value) > 100)
    throw badRequest('constraint_pct must be between 0 and 100');
  return centsToDecimal(hundredths);
}

async function usualPercent(client: Runner, companyId: number): Promise<string> {
  const { rows } = await client.query<{ percent: string | null }>(
    'SELECT default_var_consideration_constraint_pct AS percent FROM companies WHERE id = $1',
    [companyId],
  );
  // Without a percentage set for the company nothing is withheld, and the whole estimate counts.
  return rows[0]?.percent ?? '0';
}

/**
 * Also used when an invoice is bound. Null stands for the contract as a whole. An id that cannot
 * be read as one matches no row and is refused like that of a foreign obligation.
 */
export async function readObligationId(
  client: Transaction,
  contractId: number,
  value: unknown,
): Promise<number | null> {
  if (isEmptyField(value)) return null;
  const id = readId(value);
  const { rowCount } = await client.query('SELECT FROM performance_obligations WHERE id = $1 AND contract_id = $2', [
    id,
    contractId,
  ]);
  if (rowCount === 0) throw badRequest('Obligation does not belong to this contract');
  return id;
}
