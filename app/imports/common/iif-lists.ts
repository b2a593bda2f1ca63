// Lists of another product in its own format.
import { isCalendarDate } from '../../frame/common/dates.ts';
import { parseAmount, unquoted } from './file-values.ts';
import {
  detectBankAccount,
  fieldsByName,
  IIF_SECTION_BY_TOKEN,
  type IIFFields,
  iifAddress,
  iifRecords,
  mapQBAccountType,
  parseIIFClass,
  parseIIFCustomer,
  parseIIFDate,
  parseIIFGroupMember,
  unescapeIIFText,
} from './iif-format.ts';
import { accountRecord, type GroupMember, personName, type ReadList } from './list-records.ts';
import type { ListName, ListRecord } from './master-lists.ts';

/** The list's own section of an IIF file. */
export function readIIFList(rows: readonly (readonly string[])[], list: ListName): ReadList {
  const read: ReadList = { records: [], itemGroupMembers: [] };
  // Name of the item group whose members are being read, or null outside one. It outlives a single
  // row, so the order of rows in the file decides what an INVITEM row means.
  let group: string | null = null;
  // Looked up over the whole file first, because a group is opened only where ends exist. In a
  // file without ENDGRP rows nothing would close the group, and the items after it would all be
  // taken for its members.
  const hasGroupEnds = rows.some(([token]) => token?.trim() === 'ENDGRP');
  for (const { token, fields, headers } of withEnds(rows)) {
    // Tokens come from the file. Without the own-property check, a token such as 'constructor'
    // would find something inherited instead of no section.
    const section = Object.hasOwn(IIF_SECTION_BY_TOKEN, token) ? IIF_SECTION_BY_TOKEN[token] : null;
    if (list === 'items' && token === 'ENDGRP') group = null;
    else if (list === 'items' && section === 'itemGroupMembers')
      push(read.itemGroupMembers, parseIIFGroupMember(fields, headers));
    else if (list === 'items' && token === 'INVITEM') {
      // INVITEM rows are handled here and not through iifReaders, since their meaning depends on
      // the open group. A group 'Kit', then 'Bolt' with QNTY 4, then ENDGRP give one record, Kit,
      // and one member, 4 of Bolt in Kit.
      const row = fieldsByName(fields, headers);
      // Between a group and its end stand its members, not items.
      if (group !== null) push(read.itemGroupMembers, memberOf(group, row));
      else push(read.records, itemOf(row));
      // This must follow the push above, so that the group's own row is still stored as an item. A
      // row of type GRP inside an open group is a member and opens no group of its own.
      if (group === null && hasGroupEnds && row.INVITEMTYPE?.trim() === 'GRP') group = unquoted(row.NAME);
    } else if (section === list) push(read.records, readSafely(list, fields, headers));
  }
  return read;
}

/**
 * Puts a heading row for ENDGRP ahead of everything and cuts the ENDGRP rows down to their bare
 * token. The other rows pass unchanged and in order, which the tracking of groups in readIIFList
 * relies on.
 */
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
    // A list without a reader gives null here, and push then leaves it out.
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
    // is_active comes after the spread, so HIDDEN decides even if the parsed customer has such a
    // field.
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
  classes: parseIIFClass,
  employees: (fields, headers) => {
    const row = fieldsByName(fields, headers);
    const name = personName(unquoted(row.FIRSTNAME), unquoted(row.LASTNAME), row.NAME);
    // An employee whose hire date is missing or is no calendar date is kept, with null for the
    // date.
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

/**
 * Gives null, and so no record, for rows without a name and for the skipped types, which are
 * compared exactly as written in capitals.
 */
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

function memberOf(group: string, row: IIFFields): GroupMember | null {
  const name = unquoted(row.NAME);
  // Commas go first because parseFloat stops at them: '1,200' would be read as 1. A quantity that
  // is no number, such as a blank, becomes 1, while a written 0 stays 0.
  const quantity = Number.parseFloat(unquoted(row.QNTY).replaceAll(',', ''));
  return name ? { group_name: group, member_name: name, quantity: Number.isNaN(quantity) ? 1 : quantity } : null;
}
