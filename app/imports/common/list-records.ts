// Reads the lists of another product: accounts, customers, vendors, items, classes and employees, from IIF and from tables whose
// headings every product calls otherwise.

import { isCalendarDate } from '../../frame/common/dates.ts';
import { accountTypeNamed, narrowedType } from '../../ledger/common/account-type-names.ts';
import { columnFinder, parseAmount, parseFlexibleDate } from './file-values.ts';
import {
  detectBankAccount,
  fieldsByName,
  IIF_SECTION_BY_TOKEN,
  type IIFFields,
  type IIFGroupMember,
  iifAddress,
  iifRecords,
  mapQBAccountType,
  parseIIFClass,
  parseIIFCustomer,
  parseIIFDate,
  parseIIFGroupMember,
  unescapeIIFText,
  unquoted,
} from './iif-format.ts';
import { type ListName, type ListRecord, leafOf } from './master-lists.ts';
import { parseCombinedAddress } from './written-addresses.ts';

export interface ReadList {
  records: ListRecord[];
  itemGroupMembers: IIFGroupMember[];
}

/** Which headings name a field of each list. Every list needs its name, and accounts their type. */
export const QBO_LIST_COLUMNS: Readonly<Record<ListName, Readonly<Record<string, readonly string[]>>>> = {
  accounts: {
    number: ['account number', 'account #', 'account no.', 'number', 'code', 'account code', '*code'],
    type: ['account type', 'type', '*type'],
    detail: ['detail type', 'account subtype'],
    balance: ['balance', 'quickbooks balance', 'total balance'],
    description: ['description'],
    active: ['active status', 'active', 'status'],
    name: ['account', 'account name', 'full name', 'name', '*name'],
  },
  customers: {
    company: ['company', 'company name'],
    first: ['first name', 'firstname', 'given name'],
    last: ['last name', 'lastname', 'family name'],
    email: ['email', 'e-mail', 'main email', 'email address', 'emailaddress'],
    phone: ['phone', 'main phone', 'phone numbers', 'phone number', 'telephone', 'mobile'],
    street: ['street address', 'address line 1', 'bill to 1', 'billing street', 'address', 'billing address', 'street'],
    city: ['city', 'bill to city', 'billing city'],
    state: ['state', 'bill to state', 'billing state', 'region'],
    zip: ['zip', 'zip code', 'postal code', 'postcode', 'bill to zip', 'billing zip'],
    country: ['country', 'billing country'],
    notes: ['notes', 'note'],
    active: ['active status', 'active', 'status'],
    name: [
      'customer',
      'client',
      'customer name',
      'client name',
      'customer full name',
      'display name',
      'name',
      'contact name',
      '*contactname',
    ],
  },
  vendors: {
    company: ['company', 'company name'],
    first: ['first name', 'firstname', 'given name'],
    last: ['last name', 'lastname', 'family name'],
    email: ['email', 'e-mail', 'main email', 'email address', 'emailaddress'],
    phone: ['phone', 'main phone', 'phone numbers', 'phone number', 'telephone', 'mobile'],
    street: ['street address', 'address line 1', 'bill from 1', 'address', 'billing address', 'street'],
    city: ['city', 'bill from city', 'billing city'],
    state: ['state', 'bill from state', 'billing state', 'region'],
    zip: ['zip', 'zip code', 'postal code', 'postcode', 'bill from zip', 'billing zip'],
    country: ['country', 'billing country'],
    notes: ['notes', 'note'],
    terms: ['terms', 'payment terms'],
    active: ['active status', 'active', 'status'],
    name: [
      'vendor',
      'vendor name',
      'supplier',
      'payee',
      'supplier name',
      'vendor display name',
      'display name',
      'name',
      'contact name',
      '*contactname',
    ],
  },
  items: {
    income: ['income account', 'sales account', 'account', 'salesaccount'],
    cost: ['expense account', 'cogs account', 'purchasesaccount', 'purchases account'],
    asset: ['inventory asset account', 'asset account', 'inventoryassetaccount'],
    type: ['type', 'item type', 'product/service type'],
    price: ['sales price / rate', 'sales price/rate', 'price', 'sales price', 'rate', 'salesunitprice', 'unit price'],
    unitCost: ['purchase cost', 'cost', 'purchasesunitprice', 'average cost'],
    quantity: ['quantity on hand', 'qty on hand', 'quantity', 'quantityonhand'],
    sku: ['sku', 'manufacturer part number', 'mpn'],
    description: ['sales description', 'description', 'salesdescription'],
    active: ['active status', 'active', 'status'],
    name: [
      'product/service',
      'product/service name',
      'product/service full name',
      'item',
      'item name',
      'product',
      'product name',
      'name',
      '*itemcode',
      'itemname',
    ],
  },
  classes: {
    parent: ['parent', 'parent class'],
    active: ['active status', 'active', 'status'],
    name: ['class', 'class name', 'class full name', 'full name', 'name'],
  },
  employees: {
    first: ['first name', 'firstname'],
    last: ['last name', 'lastname'],
    email: ['email', 'e-mail', 'main email', 'email address'],
    phone: ['phone', 'main phone', 'phone number', 'phone numbers', 'mobile'],
    hired: ['hire date', 'hired', 'start date'],
    active: ['active status', 'active', 'status', 'employee status'],
    name: ['employee', 'employee name', 'display name', 'full name', 'name'],
  },
};

/** Below so many rows of titles the headings are found. */
const mostRowsAbove = 25;

/** The row that names the columns of a list, or -1. */
export function qboFindHeaderRow(rows: readonly (readonly unknown[])[], list: ListName): number {
  const columns = QBO_LIST_COLUMNS[list];
  return rows.slice(0, mostRowsAbove).findIndex((cells) => {
    const names = cells.map((cell) =>
      String(cell ?? '')
        .trim()
        .toLowerCase(),
    );
    const has = (field: string) => columns[field]!.some((name) => names.includes(name));
    const others = list === 'accounts' ? ['type'] : Object.keys(columns).filter((field) => field !== 'name');
    return has('name') && others.some(has);
  });
}

/** Null when no row names the list's columns. A list of one column needs no others. */
export function readTableList(rows: readonly (readonly string[])[], list: ListName): ReadList | null {
  let top = qboFindHeaderRow(rows, list);
  if (top < 0 && list !== 'accounts')
    top = rows.slice(0, 1).findIndex((cells) => {
      return QBO_LIST_COLUMNS[list].name!.includes((cells[0] ?? '').trim().toLowerCase());
    });
  return top < 0 ? null : { records: readRowsBelow(rows, top, list), itemGroupMembers: [] };
}

/** The rows that have a name, read by the headings in the row at `top`. */
export function readRowsBelow(rows: readonly (readonly string[])[], top: number, list: ListName): ListRecord[] {
  const headers = rows[top]!;
  const find = columnFinder(headers.filter((header) => header.trim() !== ''));
  const places = new Map(
    Object.entries(QBO_LIST_COLUMNS[list]).map(([field, names]) => [field, headers.indexOf(find(names) ?? '\0')]),
  );
  return rows.slice(top + 1).flatMap((cells) => {
    const at = (field: string) => (cells[places.get(field) ?? -1] ?? '').trim();
    // Sums and the time of printing stand below the list.
    if (at('name') === '' && at('first') === '' && at('last') === '') return [];
    if (/^total\b/i.test(at('name')) && cells.filter((cell) => cell.trim() !== '').length < 3) return [];
    const record = tableReaders[list](at);
    return record ? [record] : [];
  });
}

type Cells = (field: string) => string;

const isActive = (text: string): boolean => !/^(inactive|no|n|false|not-?active|archived|deleted)$/i.test(text);

const tableReaders: Record<ListName, (at: Cells) => ListRecord | null> = {
  accounts: (at) => {
    if (at('type') === '') return null;
    const type = listedAccountType(at('type'), at('detail'), at('name'));
    return accountRecord(at('name'), at('number'), type, {
      is_bank_account: type === 'Bank',
      description: at('description'),
      is_active: isActive(at('active')),
    });
  },
  customers: (at) => ({
    customer_name: nameOf(at),
    company_name: at('company'),
    ...{ first_name: at('first'), last_name: at('last') },
    ...contactOf(at),
  }),
  vendors: (at) => ({
    vendor_name: nameOf(at),
    company_name: at('company'),
    payment_terms: at('terms'),
    ...contactOf(at),
  }),
  items: (at) => ({
    name: at('name'),
    item_type: at('type'),
    description: at('description'),
    ...{ sku: at('sku'), price: parseAmount(at('price')), cost: parseAmount(at('unitCost')) },
    quantity_on_hand: parseAmount(at('quantity')),
    ...{ income_account_name: at('income'), cost_account_name: at('cost'), asset_account_name: at('asset') },
    is_active: isActive(at('active')),
  }),
  classes: (at) => {
    const path = [at('parent'), at('name')].filter(Boolean).join(':');
    const segments = path.split(':').map((segment) => segment.trim());
    return {
      name: segments.at(-1)!,
      full_name: path,
      parent_full_name: segments.slice(0, -1).join(':') || null,
      is_active: isActive(at('active')),
    };
  },
  employees: (at) => {
    const name =
      at('first') || at('last')
        ? { first_name: at('first') || at('last'), last_name: at('first') ? at('last') || '-' : '-' }
        : splitPersonName(at('name'));
    return (
      name && {
        ...name,
        email: at('email'),
        phone: at('phone'),
        hire_date: parseFlexibleDate(at('hired')),
        is_active: isActive(at('active')),
      }
    );
  },
};

const nameOf = (at: Cells): string => at('name') || [at('first'), at('last')].filter(Boolean).join(' ');

function contactOf(at: Cells): ListRecord {
  const name = at('name');
  const whole = at('city') === '' ? parseCombinedAddress(at('street'), name) : null;
  return {
    email: at('email'),
    phone: at('phone').replace(/^(phone|main|work|mobile):\s*/i, ''),
    ...(whole
      ? { address: whole.address, city: whole.city, state: whole.state, zip_code: whole.zip }
      : { address: at('street'), city: at('city'), state: at('state'), zip_code: at('zip') }),
    country: at('country'),
    notes: at('notes'),
    is_active: isActive(at('active')),
  };
}

function listedAccountType(type: string, detail: string, name: string): string {
  // A spreadsheet may name the class alone, and the group beside it: "Asset", "Fixed Assets".
  const isClass = /^(asset|liability|equity|income|expense)$/i.test(type);
  const found = (isClass ? accountTypeNamed(detail) : null) ?? accountTypeNamed(type) ?? mapQBAccountType(type);
  return isClass ? narrowedType(found, leafOf(name)) : found;
}

function accountRecord(path: string, number: string, type: string, further: ListRecord): ListRecord {
  const segments = path.split(':').map((segment) => segment.trim());
  return {
    account_name: segments.join(':'),
    full_account_name: path,
    name: segments.at(-1)!,
    parent_path: segments.slice(0, -1).join(':') || null,
    account_number: number || null,
    account_type: type,
    ...further,
  };
}

/** The list's own section of an IIF file. */
export function readIIFList(rows: readonly (readonly string[])[], list: ListName): ReadList {
  const read: ReadList = { records: [], itemGroupMembers: [] };
  let group: string | null = null;
  const hasGroupEnds = rows.some(([token]) => token?.trim() === 'ENDGRP');
  for (const { token, fields, headers } of withEnds(rows)) {
    const section = Object.hasOwn(IIF_SECTION_BY_TOKEN, token) ? IIF_SECTION_BY_TOKEN[token] : null;
    if (list === 'items' && token === 'ENDGRP') group = null;
    else if (list === 'items' && section === 'itemGroupMembers')
      push(read.itemGroupMembers, parseIIFGroupMember(fields, headers));
    else if (list === 'items' && token === 'INVITEM') {
      const row = fieldsByName(fields, headers);
      // Between a group and its end stand its members, not items.
      if (group !== null) push(read.itemGroupMembers, memberOf(group, row));
      else push(read.records, itemOf(row));
      if (group === null && hasGroupEnds && row.INVITEMTYPE?.trim() === 'GRP') group = unquoted(row.NAME);
    } else if (section === list) push(read.records, readSafely(list, fields, headers));
  }
  return read;
}

function* withEnds(rows: readonly (readonly string[])[]) {
  const starts: (readonly string[])[] = [];
  for (const row of rows) starts.push(row[0]?.trim() === 'ENDGRP' ? ['ENDGRP'] : row);
  yield* iifRecords([['!ENDGRP'], ...starts]);
}

function push<Value>(values: Value[], value: Value | null): void {
  if (value !== null) values.push(value);
}

/** One damaged row says so in the log, and the rest is read on. */
function readSafely(list: ListName, fields: readonly string[], headers: readonly string[]): ListRecord | null {
  try {
    return iifReaders[list]?.(fields, headers) ?? null;
  } catch (error) {
    console.warn(`A row of the ${list} could not be read:`, (error as Error).message);
    return null;
  }
}

const iifReaders: Partial<
  Record<ListName, (fields: readonly string[], headers: readonly string[]) => ListRecord | null>
> = {
  accounts: (fields, headers) => {
    const row = fieldsByName(fields, headers);
    const path = unquoted(row.NAME);
    if (!path) return null;
    const code = row.ACCNTTYPE ?? '';
    const type = mapQBAccountType(code);
    return accountRecord(path, unquoted(row.ACCNUM), type, {
      is_bank_account: detectBankAccount(code, type, path),
      description: unquoted(row.DESC),
      is_active: row.HIDDEN?.trim() !== 'Y',
    });
  },
  customers: (fields, headers) => {
    const customer = parseIIFCustomer(fields, headers);
    return customer && { ...customer, is_active: fieldsByName(fields, headers).HIDDEN?.trim() !== 'Y' };
  },
  vendors: (fields, headers) => {
    const row = fieldsByName(fields, headers);
    if (!row.NAME) return null;
    return {
      vendor_name: unquoted(row.NAME),
      company_name: row.COMPANYNAME ?? '',
      ...iifAddress(row),
      phone: row.PHONE1 ?? '',
      email: row.EMAIL ?? '',
      payment_terms: row.TERMS ?? '',
      notes: unescapeIIFText(row.NOTEPAD || row.NOTE),
      is_active: row.HIDDEN?.trim() !== 'Y',
    };
  },
  classes: (fields, headers) => parseIIFClass(fields, headers) as ListRecord | null,
  employees: (fields, headers) => {
    const row = fieldsByName(fields, headers);
    const [first, last] = [unquoted(row.FIRSTNAME), unquoted(row.LASTNAME)];
    const name =
      first || last ? { first_name: first || last, last_name: first ? last || '-' : '-' } : splitPersonName(row.NAME);
    const hired = row.HIREDATE ? parseIIFDate(row.HIREDATE) : null;
    return (
      name && {
        ...name,
        email: row.EMAIL ?? '',
        phone: row.PHONE1 ?? '',
        hire_date: isCalendarDate(hired) ? hired : null,
        is_active: row.HIDDEN?.trim() !== 'Y',
      }
    );
  },
};

/** Kinds of items that are no goods or services: taxes, subtotals and the like come with the documents. */
const skippedItemTypes = ['COMPTAX', 'STAX', 'PMT'];

function itemOf(row: IIFFields): ListRecord | null {
  const name = unquoted(row.NAME);
  const type = unquoted(row.INVITEMTYPE);
  if (!name || skippedItemTypes.includes(type)) return null;
  return {
    name,
    item_type: type,
    description: unquoted(row.DESC),
    price: parseAmount(unquoted(row.PRICE)),
    cost: parseAmount(unquoted(row.COST)),
    quantity_on_hand: parseAmount(unquoted(row.QNTY)),
    income_account_name: unquoted(row.ACCNT),
    cost_account_name: unquoted(row.COGSACCNT),
    asset_account_name: unquoted(row.ASSETACCNT),
    is_active: row.HIDDEN?.trim() !== 'Y',
  };
}

function memberOf(group: string, row: IIFFields): IIFGroupMember | null {
  const name = unquoted(row.NAME);
  const quantity = Number.parseFloat(unquoted(row.QNTY).replaceAll(',', ''));
  return name ? { group_name: group, member_name: name, quantity: Number.isNaN(quantity) ? 1 : quantity } : null;
}

export interface PersonName {
  first_name: string;
  last_name: string;
}

/** 'Rivera, Ana' and 'Ana Rivera' alike; records of employees need both names. */
export function splitPersonName(written: string | null | undefined): PersonName | null {
  const name = unquoted(written ?? undefined);
  if (!name) return null;
  if (name.includes(',')) {
    const [last, first] = name.split(',').map((part) => part.trim()) as [string, string];
    return last || first ? { first_name: first || last, last_name: last || '-' } : null;
  }
  const [first, ...rest] = name.split(/\s+/);
  return { first_name: first!, last_name: rest.join(' ') || '-' };
}
