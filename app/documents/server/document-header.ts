// The header of a document, from the body of a request and what is stored. Ids from outside count only together with the
// company: another company's record is as good as none.
import { readColumns, readDecimal, readText } from '../../frame/common/body-columns.ts';
import { isEmptyField, validateDate } from '../../frame/common/field-rules.ts';
import { todayLocal } from '../../frame/common/local-dates.ts';
import type { Runner } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { readId } from '../../frame/server/routes.ts';
import { type Columns, requireOwn } from '../../frame/server/rows.ts';
import { deriveIcPartnerId } from '../../parties/server/intercompany-partner.ts';
import { getTaxCodeTotalRate } from '../../tax/server/tax-split.ts';
import type { DocumentKind, DocumentRow } from './document-kind.ts';

/** The columns that this save writes, but for the sums. */
export async function readHeader(
  client: Runner,
  kind: DocumentKind,
  companyId: number,
  fields: Record<string, unknown>,
  stored: DocumentRow | null,
): Promise<Columns> {
  const header: Columns = {
    ...readColumns(fields, kind.columns),
    ...readMoney(fields, stored),
    status: kind.statusAfter(fields.status, stored?.status ?? null),
  };
  const date = fields[kind.dateColumn];
  // A change that leaves the date out keeps the stored one. A new document always goes through the
  // check, so a missing date is refused there.
  if (date !== undefined || !stored) header[kind.dateColumn] = readDay(date, kind);
  const party = fields[kind.party.column];
  if (party !== undefined || !stored) {
    header[kind.party.column] = readId(party);
    // An id that can't be read ends up here as null too, so it is refused like an empty choice
    // unless the kind lets the party stay unnamed.
    if (header[kind.party.column] === null && !kind.party.isOptional)
      throw badRequest(`Please choose a ${kind.party.type}`);
  }
  // The party's column joins the kind's own references, so that one check covers it with them. It
  // has to come before the partner and the tax rate are looked up from these ids.
  const references = { ...kind.references, [kind.party.column]: kind.party.table };
  await requireOwn(client, companyId, namedRecords([header], references));
  const partyId = header[kind.party.column] as number | null | undefined;
  // A new document has no stored party to compare with, so it always looks up the partner. A
  // change does so only when it names a different party; otherwise the stored partner stays.
  if (kind.party.mayBePartner && partyId && partyId !== stored?.[kind.party.column])
    header.intercompany_partner_company_id = await deriveIcPartnerId(
      kind.party.type === 'customer' ? { companyId, customerId: partyId } : { companyId, vendorId: partyId },
      client,
    );
  // Must follow readMoney, which turns an empty rate into null: with a tax code beside it, the
  // code's total rate replaces that null. A rate that the body does give wins over the code.
  if (header.tax_code_id && isEmptyField(fields.tax_rate))
    header.tax_rate = await getTaxCodeTotalRate(client, companyId, header.tax_code_id as number);
  return header;
}

/** What rows name in these columns, by the table that each column refers to. */
export function namedRecords(rows: readonly Columns[], references: Record<string, string>): Record<string, unknown[]> {
  const named: Record<string, unknown[]> = {};
  // Adds to what a table already has, since several columns may refer to the same one. Two lines
  // with accounts 7 and null give accounts: [7, null]; empty values stay in the list.
  for (const [column, table] of Object.entries(references))
    named[table] = [...(named[table] ?? []), ...rows.map((row) => row[column])];
  return named;
}

function readDay(value: unknown, { dateColumn }: DocumentKind): string {
  if (!validateDate(value, todayLocal())) throw badRequest(`A valid ${nameOf(dateColumn)} is required`);
  // Ten characters are the length of 2026-03-01, so a time after the day is cut off.
  return String(value).slice(0, 10);
}

/** Rate, discount and currency. The books are kept in US dollars; another currency needs its rate. */
function readMoney(fields: Record<string, unknown>, stored: DocumentRow | null): Columns {
  const money: Columns = {};
  if (fields.tax_rate !== undefined) money.tax_rate = readPercent(fields.tax_rate);
  if (fields.discount_amount !== undefined || !stored) {
    // An empty discount is stored as 0, also over an earlier one, while a change that doesn't
    // mention it never gets here.
    const discount = isEmptyField(fields.discount_amount) ? '0' : readDecimal(fields.discount_amount);
    if (discount === null || discount.startsWith('-')) throw badRequest('The discount is not an amount');
    money.discount_amount = discount;
  }
  const given = fields.currency ?? fields.currency_code;
  // A change that names neither currency nor rate leaves both as they are stored.
  if (given === undefined && fields.exchange_rate === undefined && stored) return money;
  const currency = (readText(given) ?? stored?.currency ?? 'USD').toUpperCase();
  if (!/^[A-Z]{3}$/.test(currency)) throw badRequest('A currency has three letters, such as USD');
  // The stored rate holds only for the stored currency. With EUR at 0.8 stored, a body that says
  // EUR without a rate keeps 0.8, but one that says GBP must bring its own.
  const known = currency === (stored?.currency || 'USD') ? (stored?.exchange_rate ?? null) : null;
  const asked = isEmptyField(fields.exchange_rate) ? known : fields.exchange_rate;
  // Dollars are always 1 to 1, whatever rate the body sends.
  const rate = currency === 'USD' ? '1' : readDecimal(asked, { digits: 18, decimals: 10 });
  if (rate === null || !(Number(rate) > 0)) throw badRequest(`How many ${currency} one US dollar buys is missing`);
  return { ...money, currency, exchange_rate: rate };
}

function readPercent(value: unknown): string | null {
  // Null means that no rate was given, which is different from 0 percent.
  if (isEmptyField(value)) return null;
  const percent = readDecimal(value, { digits: 9, decimals: 4 });
  if (percent === null || percent.startsWith('-')) throw badRequest('The tax rate is not a percentage');
  return percent;
}

/** 'sales rep' for sales_rep_id. */
function nameOf(column: string): string {
  return column.replace(/_id$/, '').replaceAll('_', ' ');
}
