// The numbers of bills. Vendors number them, so two vendors may well use the same one; a bill without a number gets the next
// of the company's own, 'BILL-0042'. A number that the vendor has used before most likely is the same bill once more.

import type { NumberRequest } from '../../../documents/server/document-kind.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { BillOfSameNumber } from '../../common/bills.ts';

const prefix = 'BILL-';

export interface NextNumber {
  nextNumber: string;
  /** The largest of the company's own numbers so far. */
  lastNumber: string | null;
}

export async function suggestBillNumber(companyId: number, client?: Runner): Promise<NextNumber> {
  const text = `SELECT substring(bill_number FROM '^BILL-([0-9]+)$') AS digits FROM bills
    WHERE company_id = $1 AND substring(bill_number FROM '^BILL-([0-9]+)$') IS NOT NULL
    ORDER BY substring(bill_number FROM '^BILL-([0-9]+)$')::numeric DESC LIMIT 1`;
  const { rows } = await (client ?? { query }).query<{ digits: string }>(text, [companyId]);
  return numberAfter(rows[0]?.digits ?? null);
}

/** Numbers keep the width in which the largest is written, and grow with it. */
export function numberAfter(digits: string | null): NextNumber {
  const largest = BigInt(digits ?? 0);
  const next = String(largest + 1n);
  const width = largest === 0n ? 4 : Math.max(digits!.length, next.length);
  const written = (number: string) => prefix + number.padStart(width, '0');
  return { nextNumber: written(next), lastNumber: largest === 0n ? null : written(String(largest)) };
}

/** Whoever saves a bill waits for others who do, so that no number is given twice and no bill slips in twice. */
export async function takeBillNumber(
  client: Transaction,
  companyId: number,
  { fields, typed, ownId }: NumberRequest,
): Promise<string> {
  await client.query("SELECT pg_advisory_xact_lock(hashtext('bill numbers'), $1)", [companyId]);
  if (!typed) return (await suggestBillNumber(companyId, client)).nextNumber;
  const same = fields.allow_same_number
    ? null
    : await findSameNumber(client, companyId, readId(fields.vendor_id), typed, ownId);
  if (!same) return typed;
  const sentence = `This vendor's bill ${same.bill_number} of ${same.total_amount} is entered already.`;
  throw new Refusal(409, sentence, { sameNumber: same });
}

/** A stored bill is only compared when its vendor or its number changes. */
async function findSameNumber(
  client: Runner,
  companyId: number,
  vendorId: number | null,
  number: string,
  ownId: number,
): Promise<BillOfSameNumber | null> {
  const { rows } = await client.query<BillOfSameNumber>(
    `SELECT id, bill_number, bill_date, total_amount FROM bills
     WHERE company_id = $1 AND id <> $4 AND lower(bill_number) = lower($3)
       AND vendor_id = COALESCE($2, (SELECT vendor_id FROM bills own WHERE own.id = $4 AND own.company_id = $1))
       AND NOT EXISTS (
         SELECT FROM bills own
         WHERE own.id = $4 AND own.vendor_id = bills.vendor_id AND lower(own.bill_number) = lower($3)
       )
     ORDER BY bill_date DESC, id DESC LIMIT 1`,
    [companyId, vendorId, readText(number), ownId],
  );
  return rows[0] ?? null;
}
