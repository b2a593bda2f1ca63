// IIF, the tab-separated export of QuickBooks Desktop: a row whose first field begins with "!" names the columns of the rows
// that follow with the same token.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { todayLocal, utcDateStr } from '../../frame/common/local-dates.ts';
import { unquoted } from './file-values.ts';
import { classRecord, type GroupMember, type ListedClass } from './list-records.ts';
import { type PartyAddress, resolveIIFAddress } from './written-addresses.ts';

export const IIF_SECTION_BY_TOKEN: Readonly<Record<string, string>> = {
  ACCNT: 'accounts',
  CUST: 'customers',
  VEND: 'vendors',
  TRNS: 'transactions',
  SPL: 'splits',
  ENDTRNS: 'endtransaction',
  CLASS: 'classes',
  EMP: 'employees',
  INVMEMUL: 'itemGroupMembers',
};

/** Quoted fields keep their tabs and line breaks. Rows without any text are left out. */
export function splitIIFRows(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = '';
  let isQuoted = false;
  let isFieldStart = true;
  const endField = () => {
    row.push(field);
    field = '';
    isFieldStart = true;
  };
  const endRow = () => {
    endField();
    if (row.some((value) => value.trim() !== '')) rows.push(row);
    row = [];
  };
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    if (isQuoted) {
      if (character !== '"') field += character;
      else if (text[index + 1] === '"') {
        field += '"';
        index++;
      } else isQuoted = false;
    } else if (character === '"' && isFieldStart) {
      isQuoted = true;
      isFieldStart = false;
    } else if (character === '\t') endField();
    else if (character === '\n') endRow();
    else if (character !== '\r') {
      field += character;
      isFieldStart = false;
    }
  }
  if (row.length > 0 || field !== '') endRow();
  return rows;
}

/** Within quoted fields line breaks are written as a backslash and a letter. */
export function unescapeIIFText(value: string | null | undefined): string {
  return (value ?? '').replace(/\\r\\n|\\n|\\r/g, '\n');
}

/** One row of a list or transaction, by the names of its section's columns. */
export type IIFFields = Readonly<Record<string, string>>;

export interface IIFRecord {
  token: string;
  fields: readonly string[];
  headers: readonly string[];
}

/** Data rows with the headings of their section. Rows before their heading can't be read. */
export function* iifRecords(rows: Iterable<readonly string[]>): Generator<IIFRecord> {
  const headings = new Map<string, readonly string[]>();
  for (const fields of rows) {
    const token = fields[0]!.trim();
    if (token.startsWith('!')) headings.set(token.slice(1), fields);
    else {
      const headers = headings.get(token);
      if (headers) yield { token, fields, headers };
    }
  }
}

/** The token itself is no data. Of columns with one name the last counts. */
export function fieldsByName(fields: readonly string[], headers: readonly string[]): IIFFields {
  const named: Record<string, string> = {};
  const count = Math.min(fields.length, headers.length);
  for (let index = 1; index < count; index++) named[headers[index]!.trim()] = fields[index]!;
  return named;
}

export interface IIFCustomer extends PartyAddress {
  customer_name: string;
  company_name: string;
  first_name: string;
  last_name: string;
  phone: string;
  email: string;
  notes: string;
}

export function parseIIFCustomer(fields: readonly string[], headers: readonly string[]): IIFCustomer | null {
  const row = fieldsByName(fields, headers);
  if (!row.NAME) return null;
  return {
    customer_name: row.NAME,
    company_name: row.COMPANYNAME ?? '',
    first_name: row.FIRSTNAME ?? '',
    last_name: row.LASTNAME ?? '',
    ...iifAddress(row),
    phone: row.PHONE1 ?? '',
    email: row.EMAIL ?? '',
    notes: unescapeIIFText(row.NOTEPAD || row.NOTE),
  };
}

/** Customers and vendors write their addresses alike. */
export function iifAddress(row: IIFFields): PartyAddress {
  const lines = (prefix: string) => [1, 2, 3, 4, 5].map((line) => row[`${prefix}${line}`] ?? '');
  return resolveIIFAddress({
    name: row.NAME ?? '',
    billing: lines('BADDR'),
    shipping: lines('SADDR'),
    older: lines('ADDR'),
  });
}

export function parseIIFClass(fields: readonly string[], headers: readonly string[]): ListedClass | null {
  const row = fieldsByName(fields, headers);
  const path = unquoted(row.NAME);
  if (!path) return null;
  return classRecord(path, row.HIDDEN?.trim() !== 'Y');
}

export function parseIIFGroupMember(fields: readonly string[], headers: readonly string[]): GroupMember | null {
  const row = fieldsByName(fields, headers);
  const [group, member] = [unquoted(row.NAME), unquoted(row.INVITEM)];
  if (!group || !member) return null;
  const quantity = Number.parseFloat(unquoted(row.QNTY).replaceAll(',', ''));
  return { group_name: group, member_name: member, quantity: Number.isNaN(quantity) ? 1 : quantity };
}

/** For lists, which are to show every row: a date that can't be read becomes today. What posts reads dates strictly. */
export function parseIIFDate(text: string | null | undefined): string {
  if (!text) return todayLocal();
  const parts = text.replace(/["']/g, '').split('/');
  const [month, day, written] = parts.map((part) => Number.parseInt(part, 10)) as [number, number, number];
  const year = written < 50 ? written + 2000 : written < 100 ? written + 1900 : written;
  const moment = new Date(parts.length === 3 ? Date.UTC(year, month - 1, day) : Number.NaN);
  const date = Number.isNaN(moment.getTime()) ? '' : utcDateStr(moment);
  if (isCalendarDate(date)) return date;
  console.warn(`An imported date could not be read and became today: ${text.slice(0, 40)}`);
  return todayLocal();
}

const accountTypeByCode = new Map(
  Object.entries({
    Bank: 'BANK',
    'Accounts Receivable': 'AR',
    'Other Current Asset': 'OCASSET',
    Inventory: 'INV INVENTORY',
    'Fixed Asset': 'FIXASSET FIXEDASSET FA',
    'Other Asset': 'OASSET OTHERASSET OA',
    'Accounts Payable': 'AP',
    'Credit Card': 'CCARD CREDITCARD CC',
    'Line of Credit': 'LOC',
    'Other Current Liability': 'OCLIAB OCCLIAB CL',
    Loan: 'LOAN',
    'Long-Term Liability': 'LTLIAB LTL',
    Equity: 'EQUITY EQ',
    Income: 'INC INCOME',
    'Other Income': 'OTHERINC EXINC OTHINC',
    Expense: 'EXP EXPENSE EXEXP',
    'Cost of Goods Sold': 'COGS COSGS',
  }).flatMap(([type, codes]) => codes.split(' ').map((code) => [code, type] as const)),
);

export function mapQBAccountType(code: string | null | undefined): string {
  const type = accountTypeByCode.get(unquoted(code ?? undefined).toUpperCase());
  if (type) return type;
  console.warn(`An imported account has the unknown type "${(code ?? '').slice(0, 40)}" and became Other Asset`);
  return 'Other Asset';
}

/** Only the code as the file has it tells; current assets are never banks, whatever their name. */
export function detectBankAccount(typeCode: string, _mappedType?: string, _accountName?: string): boolean {
  return typeCode.toLowerCase() === 'bank';
}
