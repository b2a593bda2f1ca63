// What a preschool charges beside its tuition, and when that is due.
import { type BodyColumns, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { amountColumn, decimalColumn } from '../../../frame/server/routes.ts';
import type { PsSettings } from '../../common/preschool.ts';
import { wholeNumber } from './number-columns.ts';

/**
 * Reads and saves the one settings row of a company. Reading inserts the row if there is none, and
 * saving reads first within its own transaction so that its UPDATE has a row to change. Values are
 * checked by the column readers before that transaction opens.
 */
const outOfRange = 'A value is out of range';

/**
 * The license number is the one setting that may be emptied; the whole numbers name no usual
 * value, so an empty one is refused. Day 28 is the last that exists in every month.
 */
const columns: BodyColumns = {
  sibling_discount_percent: [readDiscount],
  registration_fee: [present(amountColumn('The registration fee', outOfRange))],
  late_pickup_grace_minutes: [wholeNumber(outOfRange)],
  late_pickup_fee_per_minute: [present(amountColumn('The late pickup fee', outOfRange))],
  invoice_due_day: [wholeNumber(outOfRange, { least: 1, most: 28 })],
  provider_license_number: [readText],
};

/** A company has settings from the first time that somebody asks for them. */
export async function getPsSettings(companyId: number, client: Runner = database): Promise<PsSettings> {
  const read = () => client.query<PsSettings>('SELECT * FROM ps_settings WHERE company_id = $1', [companyId]);
  const stored = (await read()).rows[0];
  if (stored) return stored;
  // If two first reads meet, the later insert does nothing instead of failing. It would return no
  // row either, hence the second read.
  await client.query('INSERT INTO ps_settings (company_id) VALUES ($1) ON CONFLICT DO NOTHING', [companyId]);
  return (await read()).rows[0]!;
}

export function savePsSettings(companyId: number, body: unknown): Promise<PsSettings> {
  const given = readColumns(fieldsOf(body), columns);
  const names = Object.keys(given);
  if (names.length === 0) throw badRequest('No fields to update');
  return transaction(async (client) => {
    await getPsSettings(companyId, client);
    // Column names go into the SQL text, so they must come from the keys of columns. $1 is the
    // company, which is why the first value is $2: two fields give "a = $2, b = $3".
    const { rows } = await client.query<PsSettings>(
      `UPDATE ps_settings SET ${names.map((name, index) => `${name} = $${index + 2}`).join(', ')}, updated_at = now()
       WHERE company_id = $1 RETURNING *`,
      [companyId, ...Object.values(given)],
    );
    return rows[0]!;
  });
}

/**
 * This has to stay a function declaration, like present: columns uses both while the module loads,
 * before their place in the text is reached.
 */
function readDiscount(value: unknown): string {
  const percent = present(decimalColumn('The sibling discount', { digits: 7, decimals: 4 }))(value);
  // Written as a negation so that NaN is refused too; 0 and 100 both pass.
  if (!(Number(percent) >= 0 && Number(percent) <= 100)) throw badRequest(outOfRange);
  return percent;
}

/** These settings always have a value. */
function present(read: (value: unknown) => string | null) {
  return (value: unknown): string => {
    const given = read(value);
    if (given === null) throw badRequest(outOfRange);
    return given;
  };
}
