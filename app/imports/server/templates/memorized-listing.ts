// Memorized transactions of another product as templates of this one. They create nothing by themselves: over there they may
// still run.
import { isFrequency } from '../../../automation/common/templates.ts';
import { reasonOf } from '../../../automation/server/due.ts';
import { insertTemplate } from '../../../automation/server/templates/templates.ts';
import type { AccountType } from '../../../frame/common/account-types.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { isConnectionError, type Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readId } from '../../../frame/server/routes.ts';
import { findOrCreateAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import type { ImportedTemplates } from '../../common/memorized-listing.ts';
import { type AccountFinder, readAccountFinder } from '../finders/accounts.ts';

/**
 * Refuses an empty selection before anything is read or written. The rows then run in one
 * transaction under the request key in the body, and each ends as imported, skipped or listed with
 * its error.
 */
export function importTemplates(author: Author, body: unknown): Promise<ImportedTemplates> {
  const { transactions, expenseAccountId, incomeAccountId } = fieldsOf(body);
  if (!Array.isArray(transactions) || transactions.length === 0) throw badRequest('Nothing selected to import');
  return saveOnce(author.companyId, body, async (client) => {
    const names = await readNames(client, author.companyId);
    const accounts = await readAccountFinder(client, author.companyId);
    // Nothing is created at this point. Each is a function that `templateOf` calls only for a row
    // without a category.
    const others: OtherAccounts = {
      expense: otherAccount(client, author, accounts, expenseAccountId, 'Uncategorized Expense', 'Expense'),
      income: otherAccount(client, author, accounts, incomeAccountId, 'Uncategorized Income', 'Income'),
    };
    const errors: { name: string; error: string }[] = [];
    let [imported, skipped] = [0, 0];
    for (const row of transactions.map(fieldsOf)) {
      const name = String(row.name ?? '').trim();
      // Names count as the same regardless of capitals and outer spaces. The set also grows with
      // each import, so the second of two equal names in one request is skipped.
      if (names.has(name.toLowerCase())) {
        skipped += 1;
        continue;
      }
      try {
        const template = await templateOf(name, row, accounts, others);
        // The savepoint confines a refused insert to its own row. Without it the failed statement
        // would spoil the transaction for all rows that follow.
        await client.savepoint(() => insertTemplate(client, author, template));
        names.add(name.toLowerCase());
        imported += 1;
      } catch (error) {
        // With the connection the whole transaction is lost, so this must not be reported as the
        // error of one row while the others seem imported.
        if (isConnectionError(error)) throw error;
        errors.push({ name, error: reasonOf(error) });
      }
    }
    return { success: true, imported, skipped, ...(errors.length > 0 && { errors }) };
  });
}

/**
 * Trims and lowers the names as the caller does with those of the rows. The two have to stay
 * alike, or duplicates slip through.
 */
async function readNames(client: Transaction, companyId: number): Promise<Set<string>> {
  const { rows } = await client.query<{ name: string }>(
    'SELECT lower(btrim(template_name)) AS name FROM memorized_transactions WHERE company_id = $1',
    [companyId],
  );
  return new Set(rows.map((row) => row.name));
}

/** The other side of templates that no category was chosen for. The account is made when the first one needs it. */
type OtherAccounts = Record<'expense' | 'income', () => Promise<number>>;

function otherAccount(
  client: Transaction,
  { companyId }: Author,
  accounts: AccountFinder,
  chosen: unknown,
  name: string,
  type: AccountType,
): () => Promise<number> {
  // An account that was chosen is used only if the finder knows it. Otherwise the account with the
  // given name is found or created.
  const own = accounts.accounts.get(readId(chosen) ?? 0);
  let found: Promise<number> | undefined = own && Promise.resolve(own.id);
  return () => {
    // Keeps the promise and not just its result, so all rows that need the account share one
    // search.
    found ??= findOrCreateAccount(client, companyId, { name, type });
    return found;
  };
}

/**
 * These types take money from the source account or add to what is owed, so the source is
 * credited.
 */
const paysOrOwes =
  /^(check|bill|bill pmt|bill payment|paycheck|payroll|liability|credit card charge|purchase|expense)\b/i;
const takesOrEarns = /^(deposit|invoice|sales receipt|payment|bill credit|credit card credit|vendor credit)\b/i;

async function templateOf(
  name: string,
  row: Record<string, unknown>,
  accounts: AccountFinder,
  others: OtherAccounts,
): Promise<Record<string, unknown>> {
  const type = String(row.type ?? '').trim();
  const written = toCents(Number(row.amount)) ?? 0;
  // The type decides, and the sign only where neither pattern fits. `takesOrEarns` is asked first
  // because a bill credit matches both patterns and belongs on the debit side. A check of -1200.5
  // credits its source, a deposit of 40 debits it.
  const isDebit = takesOrEarns.test(type) || (!paysOrOwes.test(type) && written >= 0);
  const sourceName = String(row.sourceAccount ?? '');
  // An account chosen by id goes before the name that the other product used.
  const source = accounts.accounts.get(readId(row.sourceAccountId) ?? 0) ?? accounts.find(sourceName);
  if (!source) throw badRequest(`Choose the account that "${sourceName}" is here`);
  const category = accounts.accounts.get(readId(row.categoryAccountId) ?? 0);
  const otherId = category?.id ?? (await (isDebit ? others.income() : others.expense()));
  // The side of the line now says what the sign said: -1200.5 becomes 1200.5. An amount that can't
  // be read has become 0.
  const amount = centsToNumber(Math.abs(written));
  const lineOf = (account_id: number, isOnDebit: boolean) => ({
    account_id,
    debit: isOnDebit ? amount : 0,
    credit: isOnDebit ? 0 : amount,
    memo: '',
  });
  // The two lines take opposite sides with the same amount, so the template balances. An unknown
  // frequency becomes `manual`, and without a next date the template starts today.
  return {
    transaction_type: 'transaction',
    template_name: name,
    frequency: isFrequency(row.frequency) ? row.frequency : 'manual',
    start_date: row.nextDate || todayLocal(),
    auto_create: false,
    template_data: {
      original_type: type || null,
      description: name,
      reference: null,
      entries: [lineOf(source.id, isDebit), lineOf(otherId, !isDebit)],
    },
  };
}
