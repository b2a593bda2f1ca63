// Applies a template in the books of one client: in its own accounts, and with what the caller may do there.
import { readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, parseAmount } from '../../../frame/common/money.ts';
import { findOpenBooks, type OpenBooks } from '../../../frame/server/access/guards.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import { readEntryBody } from '../../../ledger/server/transactions/entry-body.ts';
import { postTyped, requireAmount } from '../../../ledger/server/transactions/transaction-form.ts';
import { fillVariables, findAccountOf, type TemplateLine } from '../../common/entry-templates.ts';
import { requireUser } from './clients.ts';
import { findTemplate } from './templates.ts';

export interface AppliedTemplate {
  transactionId: number;
  reopenedYears: ReopenedYear[];
}

/**
 * Two separate permissions are checked before anything is posted: the template must be the user's
 * or the system's, and the client's books must be open to the caller for writing. The company
 * comes from the body, not from the one that is open in the call.
 */
export async function applyTemplate(call: CompanyCall, templateId: number): Promise<AppliedTemplate> {
  const userId = requireUser(call);
  const template = await findTemplate(userId, templateId);
  const fields = fieldsOf(call.body);
  const client = await findClient(call, readId(fields.company_id));
  const [date, description] = [readDate(fields.transaction_date), readText(fields.description)];
  if (!date || !description) throw badRequest('The date and the description are required');
  // Amounts are worked out before postOnce is called, so a missing value is refused before any
  // posting begins. A template without data gives no lines.
  const lines = (template.template_data?.entries ?? []).map((line) => ({
    line,
    debit: amountOf(line.debit, fieldsOf(fields.values)),
    credit: amountOf(line.credit, fieldsOf(fields.values)),
  }));
  // The template's id stands in the path and not in the body, so it is added here; otherwise two
  // templates applied with equal bodies would look like the same request. It follows the spread,
  // so an id in the body can't replace it.
  return postOnce(client.id, { ...fields, id: templateId }, async (transaction) => {
    // Taken from the same entries as the lines above, because the two lists are joined by index
    // below.
    const accounts = await findAccounts(transaction, client, template.template_data?.entries ?? []);
    const entry = readEntryBody({
      transaction_date: date,
      description,
      transaction_type: 'Adjusting Entry',
      lines: lines.map(({ debit, credit }, index) => ({ account_id: accounts[index], debit, credit })),
    });
    requireAmount(entry);
    // The role is the one findOpenBooks reports for this client.
    const submitter = { userId, role: client.role };
    const { id, reopenedYears } = await postTyped(transaction, client.id, submitter, entry, 'program');
    return { transactionId: id, reopenedYears };
  });
}

async function findClient(call: CompanyCall, companyId: number | null): Promise<OpenBooks> {
  // An id that can't be read skips the lookup and ends in the same refusal as a company without
  // write access.
  const [client] = companyId === null ? [] : await findOpenBooks(call, [companyId], 'write');
  if (!client) throw forbidden('Access denied to this company');
  return client;
}

function amountOf(text: string, values: Record<string, unknown>): string {
  const filled = fillVariables(text, (name) => {
    // Object.hasOwn keeps a variable called "constructor", say, from finding something inherited
    // by every object. A value that is absent and one that is no amount get the same message.
    const cents = Object.hasOwn(values, name) ? readCents(values[name]) : null;
    if (cents === null) throw badRequest(`Enter an amount for "${name}"`);
    return centsToDecimal(cents);
  });
  // A line usually fills one side only, so blank text counts as zero: a debit of "100" with a
  // credit of "" becomes 10000 cents against 0.
  if (filled.trim() === '') return '0';
  const cents = parseAmount(filled);
  // Quotes the template's own text and not the filled one, since that is what the user has to look
  // for there.
  if (cents === null) throw badRequest(`"${text}" is no amount. Correct it in the template.`);
  return centsToDecimal(cents);
}

/** The client's own accounts, in the order of the lines. What isn't there is named, so that it can be added. */
async function findAccounts(
  transaction: Transaction,
  client: { id: number; name: string },
  lines: readonly TemplateLine[],
): Promise<number[]> {
  // IS NOT FALSE lets accounts through whose is_active is null; only those switched off are left
  // out.
  const { rows: chart } = await transaction.query<{ id: number; account_number: string | null; account_name: string }>(
    `SELECT id, account_number, account_name FROM accounts
     WHERE company_id = $1 AND is_active IS NOT FALSE ORDER BY account_number NULLS LAST, id`,
    [client.id],
  );
  // The id matches when the line was written in this client's own books. The chart holds this
  // company's accounts alone, so a line made elsewhere finds no id here and is left to
  // findAccountOf, which gets the line with its stored number and name.
  const found = lines.map((line) => chart.find(({ id }) => id === line.account_id) ?? findAccountOf(line, chart));
  // Gathers all the gaps instead of stopping at the first, so one message names everything to add.
  const missing = lines.filter((_, index) => !found[index]);
  if (missing.length === 0) return found.map((account) => account!.id);
  // The set names an account once even if several lines use it. A line with number 6100 and name
  // Rent reads "6100 Rent"; without a number, just "Rent".
  const names = new Set(missing.map((line) => [line.account_number, line.account_name].filter(Boolean).join(' ')));
  throw badRequest(
    `${client.name} has no account ${[...names].map((name) => `"${name}"`).join(', ')}. Add it there first.`,
  );
}
