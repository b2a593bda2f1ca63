// Lists of another product as tables, whose headings every product calls otherwise.
import { accountTypeNamed, narrowedType } from '../../ledger/common/account-type-names.ts';
import { columnFinder, mostRowsAbove, parseAmount, parseFlexibleDate } from './file-values.ts';
import { mapQBAccountType } from './iif-format.ts';
import { accountRecord, classRecord, personName, type ReadList } from './list-records.ts';
import { type ListName, type ListRecord, leafOf } from './master-lists.ts';
import { parseCombinedAddress } from './written-addresses.ts';

/**
 * From a field to the headings that may name it. Headings must be written in lower case, because
 * cells are lowered before they are compared.
 */
type Columns = Readonly<Record<string, readonly string[]>>;

const active = ['active status', 'active', 'status'];

/**
 * The fields that customers and vendors share. Only the headings that begin with 'bill to' or
 * 'bill from' differ between them.
 */
const partyColumns = (bill: 'bill to' | 'bill from'): Columns => ({
  company: ['company', 'company name'],
  first: ['first name', 'firstname', 'given name'],
  last: ['last name', 'lastname', 'family name'],
  email: ['email', 'e-mail', 'main email', 'email address', 'emailaddress'],
  phone: ['phone', 'main phone', 'phone numbers', 'phone number', 'telephone', 'mobile'],
  street: ['street address', 'address line 1', `${bill} 1`, 'billing street', 'address', 'billing address', 'street'],
  city: ['city', `${bill} city`, 'billing city'],
  state: ['state', `${bill} state`, 'billing state', 'region'],
  zip: ['zip', 'zip code', 'postal code', 'postcode', `${bill} zip`, 'billing zip'],
  country: ['country', 'billing country'],
  notes: ['notes', 'note'],
});

/** Which headings name a field of each list. Every list needs its name, and accounts their type. */
export const QBO_LIST_COLUMNS: Readonly<Record<ListName, Columns>> = {
  accounts: {
    number: ['account number', 'account #', 'account no.', 'number', 'code', 'account code', '*code'],
    type: ['account type', 'type', '*type'],
    detail: ['detail type', 'account subtype'],
    balance: ['balance', 'quickbooks balance', 'total balance'],
    description: ['description'],
    active,
    name: ['account', 'account name', 'full name', 'name', '*name'],
  },
  customers: {
    ...partyColumns('bill to'),
    active,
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
    ...partyColumns('bill from'),
    terms: ['terms', 'payment terms'],
    active,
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
    active,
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
    active,
    name: ['class', 'class name', 'class full name', 'full name', 'name'],
  },
  employees: {
    first: ['first name', 'firstname'],
    last: ['last name', 'lastname'],
    email: ['email', 'e-mail', 'main email', 'email address'],
    phone: ['phone', 'main phone', 'phone number', 'phone numbers', 'mobile'],
    hired: ['hire date', 'hired', 'start date'],
    active: [...active, 'employee status'],
    name: ['employee', 'employee name', 'display name', 'full name', 'name'],
  },
};

/** The row that names the columns of a list, or -1. */
export function qboFindHeaderRow(rows: readonly (readonly unknown[])[], list: ListName): number {
  // A name heading alone is not enough, as titles above a table may hold such a word: a second
  // known field must stand in the same row. 'Customer' beside 'Phone' qualifies, 'Customer' by
  // itself does not.
  const columns = QBO_LIST_COLUMNS[list];
  return rows.slice(0, mostRowsAbove).findIndex((cells) => {
    const names = cells.map((cell) =>
      String(cell ?? '')
        .trim()
        .toLowerCase(),
    );
    const has = (field: string) => columns[field]!.some((name) => names.includes(name));
    // Accounts must have their type, without which their reader drops the rows. Other lists accept
    // any further field.
    const others = list === 'accounts' ? ['type'] : Object.keys(columns).filter((field) => field !== 'name');
    return has('name') && others.some(has);
  });
}

/** Null when no row names the list's columns. A list of one column needs no others. */
export function readTableList(rows: readonly (readonly string[])[], list: ListName): ReadList | null {
  // When the search fails, a list with just a name column is still accepted if its heading is the
  // first cell of the very first row. Accounts are excluded from this, since they need a type.
  let top = qboFindHeaderRow(rows, list);
  if (top < 0 && list !== 'accounts')
    top = rows.slice(0, 1).findIndex((cells) => {
      return QBO_LIST_COLUMNS[list].name!.includes((cells[0] ?? '').trim().toLowerCase());
    });
  return top < 0 ? null : { records: readRowsBelow(rows, top, list), itemGroupMembers: [] };
}

/** The rows that have a name, read by the headings in the row at `top`. */
export function readRowsBelow(rows: readonly (readonly string[])[], top: number, list: ListName): ListRecord[] {
  // Must be an existing row, so callers have to rule out -1 first.
  const headers = rows[top]!;
  const find = columnFinder(headers.filter((header) => header.trim() !== ''));
  // Works out each field's column once for all rows. A field without a heading is looked up as
  // '\0', which no normal heading equals, and so gets -1.
  const places = new Map(
    Object.entries(QBO_LIST_COLUMNS[list]).map(([field, names]) => [field, headers.indexOf(find(names) ?? '\0')]),
  );
  return rows.slice(top + 1).flatMap((cells) => {
    // Gives '' for a field without a column, for one that the list does not have, and for rows
    // shorter than the headings.
    const at = (field: string) => (cells[places.get(field) ?? -1] ?? '').trim();
    // Sums and the time of printing stand below the list.
    if (at('name') === '' && at('first') === '' && at('last') === '') return [];
    // A row that starts with the word 'total' is a sum only if fewer than three cells are filled.
    // 'Total' with 1200 beside it is dropped, while a customer 'Total Care' with phone and city is
    // kept.
    if (/^total\b/i.test(at('name')) && cells.filter((cell) => cell.trim() !== '').length < 3) return [];
    const record = tableReaders[list](at);
    return record ? [record] : [];
  });
}

type Cells = (field: string) => string;

/**
 * Whatever is not one of these words counts as active, so a blank cell or a list without such a
 * column gives active records.
 */
const isActive = (text: string): boolean => !/^(inactive|no|n|false|not-?active|archived|deleted)$/i.test(text);

/**
 * One reader for each list, which the type enforces: a new ListName does not compile until it has
 * one here. A reader that gives null drops its row.
 */
const tableReaders: Record<ListName, (at: Cells) => ListRecord | null> = {
  accounts: (at) => {
    // A row without a type, such as a group heading, is no account.
    if (at('type') === '') return null;
    const type = listedAccountType(at('type'), at('detail'), at('name'));
    return accountRecord(at('name'), at('number'), type, {
      is_bank_account: type === 'Bank',
      description: at('description'),
      is_active: isActive(at('active')),
    });
  },
  // A customer may have only a first and last name. These are stored in their own fields and also
  // serve as customer_name.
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
  // Builds the full path from both columns: 'Region' and 'East' give 'Region:East'. Leaving out
  // blanks avoids a leading colon when there is no parent.
  classes: (at) => classRecord([at('parent'), at('name')].filter(Boolean).join(':'), isActive(at('active'))),
  employees: (at) => {
    // First and last name columns go before the whole name, which is split only if both are blank.
    // With no name at all, the row gives no record.
    const name = personName(at('first'), at('last'), at('name'));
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

/**
 * readRowsBelow drops rows in which all three are blank, so the result is not empty for the rows
 * that reach this.
 */
const nameOf = (at: Cells): string => at('name') || [at('first'), at('last')].filter(Boolean).join(' ');

function contactOf(at: Cells): ListRecord {
  const name = at('name');
  // A blank city suggests that the whole address stands in one cell, so it is taken apart. If that
  // gives null, the text stays as the street and the other parts remain blank.
  const whole = at('city') === '' ? parseCombinedAddress(at('street'), name) : null;
  // The phone loses a label in front of it: 'Main: 555-0100' becomes '555-0100'. A label without a
  // colon is left as it is.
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
  // The most exact source comes first: for a bare class its detail, then the type as written, and
  // mapQBAccountType when neither is known. For 'Asset' with 'Fixed Assets' the detail is tried
  // before 'Asset'.
  const found = (isClass ? accountTypeNamed(detail) : null) ?? accountTypeNamed(type) ?? mapQBAccountType(type);
  // Only a bare class is narrowed further, by the last part of the account's path. A type that was
  // already specific is kept.
  return isClass ? narrowedType(found, leafOf(name)) : found;
}
