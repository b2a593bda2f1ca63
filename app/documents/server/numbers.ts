// Document numbers: one series for each company and kind of document. Whoever saves a new document holds its series until
// the transaction ends, so that two of them never get the same number and a failed save leaves no gap.
import type { Runner, Transaction } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import type { DocumentKind } from './document-kind.ts';

interface Numbered extends Pick<DocumentKind, 'type' | 'table'> {
  number: DocumentKind['number'] & {
    /** Counts only the numbers with this prefix: `JOB-2027-` begins anew beside `JOB-2026-`. */
    beginsAnew?: boolean;
  };
}

const seriesOf = ({ type, number }: Numbered) => (number.beginsAnew ? `${type} ${number.prefix}` : type);

/** The number that a new document gets: the typed one, or the next of the series. A taken one is refused. */
export async function takeNumber(
  client: Transaction,
  companyId: number,
  kind: Numbered,
  typed: string | null,
  /** A stored document may keep its own. */
  ownId = 0,
): Promise<string> {
  let last = await holdSeries(client, companyId, kind);
  let number = typed ?? numberText(kind, last + 1);
  while (await isTaken(client, companyId, kind, number, ownId)) {
    if (typed) throw badRequest(`The number ${typed} is taken by another ${kind.type}`);
    last += 1;
    number = numberText(kind, last + 1);
  }
  await client.query(
    `UPDATE document_series SET last_number = GREATEST(last_number, $3, $4)
     WHERE company_id = $1 AND document_type = $2`,
    [
      companyId,
      seriesOf(kind),
      typed ? 0 : last + 1,
      kind.number.beginsAnew && !number.startsWith(kind.number.prefix) ? 0 : trailingNumber(number),
    ],
  );
  return number;
}

/** What the next document would be called if it were saved now. */
export async function proposeNumber(client: Runner, companyId: number, kind: Numbered): Promise<string> {
  const { rows } = await client.query<{ last_number: string }>(
    'SELECT last_number FROM document_series WHERE company_id = $1 AND document_type = $2',
    [companyId, seriesOf(kind)],
  );
  let last = rows[0] ? Number(rows[0].last_number) : await largestNumber(client, companyId, kind);
  while (await isTaken(client, companyId, kind, numberText(kind, last + 1))) last += 1;
  return numberText(kind, last + 1);
}

/** Digits at a number's end, which the series continues. Longer ones are dates or barcodes, not counters. */
export function trailingNumber(number: string): number {
  const digits = /\d+$/.exec(number)?.[0] ?? '';
  return digits.length <= longestCounter ? Number(digits) : 0;
}

const longestCounter = 9;

/** Keeps the series to this transaction. Whoever locks other documents before taking a number calls it first. */
export async function holdSeries(client: Transaction, companyId: number, kind: Numbered): Promise<number> {
  const read = () =>
    client.query<{ last_number: string }>(
      'SELECT last_number FROM document_series WHERE company_id = $1 AND document_type = $2 FOR NO KEY UPDATE',
      [companyId, seriesOf(kind)],
    );
  const known = await read();
  if (known.rows[0]) return Number(known.rows[0].last_number);
  await client.query(
    'INSERT INTO document_series (company_id, document_type, last_number) VALUES ($1, $2, $3) ON CONFLICT DO NOTHING',
    [companyId, seriesOf(kind), await largestNumber(client, companyId, kind)],
  );
  return Number((await read()).rows[0]!.last_number);
}

/** Counts the numbers of any form: imported ones, and those typed by hand. */
async function largestNumber(client: Runner, companyId: number, { table, number }: Numbered): Promise<number> {
  const { rows } = await client.query<{ largest: string | null }>(
    `SELECT max(digits::bigint) AS largest
     FROM (
       SELECT substring(${number.column} FROM '[0-9]+$') AS digits FROM ${table}
       WHERE company_id = $1 AND starts_with(${number.column}, $2) AND starts_with(${number.column}, $3::text) IS NOT TRUE
     ) AS endings
     WHERE length(digits) <= ${longestCounter}`,
    [companyId, number.beginsAnew ? number.prefix : '', number.notCounted],
  );
  return Number(rows[0]?.largest ?? 0);
}

async function isTaken(
  client: Runner,
  companyId: number,
  { table, number: { column } }: Numbered,
  number: string,
  ownId = 0,
): Promise<boolean> {
  const { rowCount } = await client.query(
    `SELECT FROM ${table} WHERE company_id = $1 AND ${column} = $2 AND id <> $3`,
    [companyId, number, ownId],
  );
  return rowCount > 0;
}

function numberText({ number }: Numbered, value: number): string {
  return number.prefix + String(value).padStart(4, '0');
}
