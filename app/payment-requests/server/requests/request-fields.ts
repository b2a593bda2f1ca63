// What a form or another program says of a payment request, as columns.
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, requireOwn } from '../../../frame/server/rows.ts';
import { paymentMethods, priorities } from '../../common/requests.ts';

/** Absent or null keeps what is stored. */
const lastingColumns: Record<string, (value: unknown) => unknown> = {
  title(value) {
    const title = readText(value);
    if (!title) throw badRequest('Title is required');
    return title;
  },
  description: readText,
  amount(value) {
    // The amount is read as whole cents and turned back into a decimal for the column.
    const cents = readAmount(value);
    if (cents === null) throw badRequest('The amount must be above 0');
    return centsToDecimal(cents);
  },
  category: readText,
  priority(value) {
    if (!priorities.includes(value as never)) throw badRequest('Invalid priority');
    return value;
  },
};

/** An empty value clears these. */
const clearableColumns: Record<string, (value: unknown) => unknown> = {
  vendor_id: (value) => (value === 0 ? null : readReference(value)),
  account_id: (value) => (value === 0 ? null : readReference(value)),
  due_date(value) {
    // readDate gives null for an empty value and for an unreadable one alike. Only the empty one,
    // or 0, may clear the date; anything else is refused, so a typing error doesn't wipe out a due
    // date.
    const date = readDate(value);
    if (date === null && !isEmptyField(value) && value !== 0) throw badRequest('A valid due date is required');
    return date;
  },
  preferred_payment_method: readPaymentMethod,
  additional_notify_emails: readAddresses,
};

/** An empty value keeps what is stored: whom to pay is never cleared by accident. */
const payeeColumns = ['pay_to_name', 'pay_to_zelle_email', 'pay_to_zelle_phone'];

/**
 * The result holds only the columns that were spoken of. Whoever inserts a new request from it has
 * to see to it that the required ones are there.
 */
export async function readRequestColumns(
  client: Runner,
  companyId: number,
  fields: Record<string, unknown>,
): Promise<Columns> {
  const columns: Columns = {};
  // The loops go over the known names and not over the fields, so an unknown field in a body never
  // becomes a column.
  for (const [name, read] of Object.entries(lastingColumns))
    if (fields[name] !== undefined && fields[name] !== null) columns[name] = read(fields[name]);
  for (const [name, read] of Object.entries(clearableColumns))
    if (fields[name] !== undefined) columns[name] = read(fields[name]);
  // Anything but 'vendor' becomes 'submitter', null included. Only a field that is absent leaves
  // the stored choice alone.
  if (fields.pay_to_type !== undefined) columns.pay_to_type = fields.pay_to_type === 'vendor' ? 'vendor' : 'submitter';
  for (const name of payeeColumns) {
    const value = readText(fields[name]);
    if (value) columns[name] = value;
  }
  if (typeof fields.notify_payee_on_paid === 'boolean') columns.notify_payee_on_paid = fields.notify_payee_on_paid;
  // Has to follow the loops, as it takes the vendor and account ids they have read. Either is
  // undefined if it wasn't named.
  await requireOwn(client, companyId, { vendors: [columns.vendor_id], accounts: [columns.account_id] });
  return columns;
}

/**
 * Compares exactly, and gives null for an unknown method. As a clearable column, an unknown method
 * therefore clears the stored one.
 */
export function readPaymentMethod(value: unknown): string | null {
  return paymentMethods.find((method) => method === value) ?? null;
}

function readAddresses(value: unknown): string[] | null {
  // Anything but a list clears the addresses, while an empty list stays an empty list. Unreadable
  // entries are dropped without an error.
  return Array.isArray(value) ? value.map(readText).filter((address) => address !== null) : null;
}
