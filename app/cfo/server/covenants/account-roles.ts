// Which accounts hold interest, loans or the owners' draws. Account types don't tell: interest is an ordinary expense, a loan
// an ordinary liability. So they are found by the loans on file, by type and by name, unless somebody has chosen them.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { expenseTypes } from '../../../ledger/common/account-types.ts';
import type { ReportAccount } from '../../../reports/server/engine/report-accounts.ts';
import { type AccountMap, type AccountRole, type RoleSource, roleKeys } from '../../common/covenants/covenants.ts';
import { TYPES } from '../kpis/kpi-definitions.ts';

const longTermTypes = TYPES.longTermLiability;
/**
 * Mixed types that hold loans beside much else, so detection takes an account from them by type
 * alone for no role: it must also have a fitting name or a loan that points to it.
 */
const otherCurrentTypes = ['Other Current Liability', 'Current Liabilities'];
/**
 * Lines of credit count as debt, but are missing from the types searched for principal.
 */
const debtTypes = [...longTermTypes, 'Line of Credit'];
/**
 * What may be chosen by hand for principal and debt. This is wider than what detection takes by
 * type, so somebody can still pick an account whose name gives nothing away.
 */
export const liabilityTypes: readonly string[] = [...TYPES.ap, ...TYPES.otherCurrentLiability, ...longTermTypes];

export interface RoleDefinition {
  label: string;
  help: string;
  /** Of which an account may be chosen. */
  types: readonly string[];
}

/**
 * The types limit what requireSuitable accepts; detectRole has narrower rules of its own. An
 * intangible asset among other current assets, for example, can be chosen but isn't found by
 * itself.
 */
export const ROLES: Record<AccountRole, RoleDefinition> = {
  interest: {
    label: 'Interest expense',
    types: expenseTypes,
    help: 'Expense accounts that hold interest on loans, notes, lines of credit and credit cards. Added back to net income for EBITDA and counted as debt service.',
  },
  taxes: {
    label: 'Income tax expense',
    types: expenseTypes,
    help: 'Expense accounts for income taxes (not payroll or sales tax). Added back for EBITDA; subtracted again in fixed charge coverage.',
  },
  depreciation: {
    label: 'Depreciation and amortization',
    types: expenseTypes,
    help: 'Expense accounts for depreciation and amortization. Added back for EBITDA because they use no cash.',
  },
  principal: {
    label: 'Term loans (principal repaid)',
    types: liabilityTypes,
    help: 'Liability accounts for term loans and notes. Payments (debits) to these accounts over the trailing 12 months are the principal repaid. Revolving lines of credit are usually left out, because a lender tests scheduled principal, not revolver sweeps.',
  },
  debt: {
    label: 'Funded debt',
    types: liabilityTypes,
    help: 'Every liability account that is borrowed money: term loans, notes, mortgages and lines of credit. Their balance is the funded debt.',
  },
  intangibles: {
    label: 'Intangible assets',
    types: [...TYPES.otherAsset, ...TYPES.fixedAsset, ...TYPES.otherCurrentAsset],
    help: 'Goodwill, intangible assets (and their accumulated amortization), and anything else your lender excludes from tangible net worth, such as amounts owed by owners.',
  },
  capex: {
    label: 'Capital expenditure',
    types: TYPES.fixedAsset,
    help: 'Fixed asset accounts. Purchases (debits) in the trailing 12 months are the capital expenditure. Accumulated depreciation accounts are left out.',
  },
  distributions: {
    label: 'Owner distributions and dividends',
    types: ['Equity'],
    help: 'Equity accounts for owner draws, distributions and dividends. Payments (debits) in the trailing 12 months reduce the cash available to service debt.',
  },
  rent: {
    label: 'Rent and lease expense',
    types: expenseTypes,
    help: 'Only when your loan agreement treats rent or operating lease payments as a fixed charge: added to both sides of the fixed charge coverage ratio. Leave empty otherwise.',
  },
};

/**
 * Word boundaries keep out lookalikes: "Owner Draws" is a distribution and "Withdrawals" isn't.
 * "Federal Tax" counts as income tax, but "Federal Payroll Tax" doesn't, because the two words
 * must stand side by side. The satisfies clause checks the patterns and keeps the keys exact, so
 * names[role] in detectRole is known to exist.
 */
const names = {
  interest: /\binterest\b|finance charge/i,
  taxes: /income tax|franchise tax|corporat\w* tax|\b(federal|state) tax(es)?\b/i,
  depreciation: /depreciation|amorti[sz]ation/i,
  accumulated: /accum/i,
  debt: /\b(loans?|notes?|mortgages?|line of credit|credit line|borrowings?)\b/i,
  revolving: /line of credit|credit line|revolv/i,
  intangibles:
    /goodwill|intangible|patent|trademark|(due from|loans? to) (the )?(owner|shareholder|officer|member|partner)/i,
  distributions: /distribution|dividend|\bdraw(s|ings?)?\b/i,
} satisfies Record<string, RegExp>;

/** Not payroll, sales or property tax. */
export const isIncomeTaxName = (name: string): boolean => names.taxes.test(name);

/**
 * A loan may lack either account. Rate and payment arrive as decimals in text.
 */
export interface LoanOnFile {
  id: number;
  loan_name: string;
  lender_name: string | null;
  liability_account_id: number | null;
  interest_expense_account_id: number | null;
  annual_interest_rate: string;
  monthly_payment: string | null;
  status: string;
}

/** A failure isn't hidden: without its debt a covenant would pass. */
export async function readLoans(client: Runner, companyId: number): Promise<LoanOnFile[]> {
  // Loans are read whatever their status, so the accounts of one that is no longer running are
  // recognized too.
  const { rows } = await client.query<LoanOnFile>(
    `SELECT id, loan_name, lender_name, liability_account_id, interest_expense_account_id, annual_interest_rate,
       monthly_payment, status
     FROM loans WHERE company_id = $1 ORDER BY loan_name, id`,
    [companyId],
  );
  return rows;
}

/**
 * The source is the rule that found the account, which lets a reader judge how sure the match is.
 */
export interface FoundAccount {
  account: ReportAccount;
  source: RoleSource;
}

/**
 * Gives every role a list, which may be empty. Roles are searched independently, so one account
 * can serve several: a term loan is both principal and debt.
 */
export function detectRoles(accounts: readonly ReportAccount[], loans: readonly LoanOnFile[]) {
  const found = roleKeys.map((role) => [role, detectRole(role, accounts, loans)] as const);
  return Object.fromEntries(found) as Record<AccountRole, FoundAccount[]>;
}

/** In the order of certainty, each account once. Rent counts only where somebody has chosen it. */
function detectRole(
  role: AccountRole,
  accounts: readonly ReportAccount[],
  loans: readonly LoanOnFile[],
): FoundAccount[] {
  // A Map keeps the order of insertion, so accounts found by an earlier rule stay ahead in the
  // result.
  const found = new Map<number, FoundAccount>();
  // The first rule to find an account sets its source. An account linked to a loan and also named
  // "Loan interest" stays with loan_manager, because the search by name skips it.
  const add = (source: RoleSource, has: (account: ReportAccount) => boolean) => {
    for (const account of accounts)
      if (!found.has(account.id) && has(account)) found.set(account.id, { account, source });
  };
  // Type and name must both fit, so "Interest income" isn't taken for interest expense.
  const named = (types: readonly string[], pattern: RegExp) => (account: ReportAccount) =>
    types.includes(account.accountType) && pattern.test(account.accountName);
  // The link is enough here, whatever the type or name of the account. Loans without one put a
  // null in the list, which matches no account id.
  const ofLoans = (column: 'liability_account_id' | 'interest_expense_account_id') => {
    const ids = loans.map((loan) => loan[column]);
    return (account: ReportAccount) => ids.includes(account.id);
  };
  const isRevolving = ({ accountName }: ReportAccount) => names.revolving.test(accountName);
  const isOfType = (types: readonly string[]) => (account: ReportAccount) => types.includes(account.accountType);
  switch (role) {
    case 'interest':
      // Linked accounts come first, as they need no guess from a name.
      add('loan_manager', ofLoans('interest_expense_account_id'));
      add('name', named(expenseTypes, names.interest));
      break;
    case 'taxes':
    // These two have only their names to go by, and the roles are spelled like the keys of their
    // patterns.
    case 'depreciation':
      add('name', named(expenseTypes, names[role]));
      break;
    case 'principal': {
      // An account linked to a loan is left out only if its type is Line of Credit; its name
      // doesn't count. The next two rules have no link to rely on and also skip names such as
      // "Revolving note", since sweeps on a revolver aren't scheduled principal.
      const isLoan = ofLoans('liability_account_id');
      add('loan_manager', (account) => isLoan(account) && account.accountType !== 'Line of Credit');
      add('account_type', (account) => isOfType(longTermTypes)(account) && !isRevolving(account));
      add('name', (account) => named(otherCurrentTypes, names.debt)(account) && !isRevolving(account));
      break;
    }
    case 'debt':
      // Wider than principal: revolving credit is borrowed money as well, so no rule here leaves
      // it out.
      add('loan_manager', ofLoans('liability_account_id'));
      add('account_type', isOfType(debtTypes));
      // In the mixed current types the name has to decide: "Bank loan" is found, "Customer
      // deposits" isn't.
      add('name', named(otherCurrentTypes, names.debt));
      break;
    case 'intangibles':
      // Other current assets aren't searched, though ROLES lets somebody choose them.
      add('name', named([...TYPES.otherAsset, ...TYPES.fixedAsset], names.intangibles));
      break;
    case 'capex':
      // Takes fixed assets unless the name speaks against it: "Accumulated depreciation" is no
      // purchase, and "Patents" already belongs to the intangibles.
      add('account_type', (account) => {
        const isOther = names.accumulated.test(account.accountName) || names.intangibles.test(account.accountName);
        return isOfType(TYPES.fixedAsset)(account) && !isOther;
      });
      break;
    case 'distributions':
      // The type keeps out other accounts with such a name, for example "Dividend income".
      add('name', named(['Equity'], names.distributions));
      break;
    // Stays empty, because whether rent is a fixed charge depends on the loan agreement and not on
    // the accounts.
    case 'rent':
      break;
  }
  return [...found.values()];
}

/**
 * Counted for each role, before duplicates are removed.
 */
const mostMappedAccounts = 200;

/** Undefined where the body says nothing of it, and no accounts chosen for null. */
export async function validateAccountMap(
  client: Runner,
  companyId: number,
  value: unknown,
): Promise<AccountMap | undefined> {
  if (value === undefined) return undefined;
  if (value === null) return {};
  // Arrays are objects to typeof, so they need a check of their own.
  if (typeof value !== 'object' || Array.isArray(value))
    throw badRequest('account_map must be an object of role → account ids');
  const map: AccountMap = {};
  for (const [role, list] of Object.entries(fieldsOf(value))) {
    // An unknown role is refused and not skipped, so a misspelled one can't seem to be saved.
    if (!(roleKeys as readonly string[]).includes(role)) throw badRequest(`Unknown account role "${role}"`);
    // A role with null stays out of the map, which means automatic. An empty list is kept and so
    // differs from it: somebody has chosen no accounts.
    if (list === null || list === undefined) continue;
    if (!Array.isArray(list))
      throw badRequest(`account_map.${role} must be a list of account ids, or null for automatic`);
    if (list.length > mostMappedAccounts) throw badRequest(`account_map.${role} has too many accounts`);
    // Ids may come as numbers or text. What can't be read becomes NaN, fails the comparison and
    // drops out without an error, as do zero and negatives. The upper bound is that of a Postgres
    // integer, which the query casts to. So ["7", 7, "x", -1] ends as [7].
    const ids = list.map((id) => Number.parseInt(String(id), 10)).filter((id) => id > 0 && id < 2 ** 31);
    map[role as AccountRole] = [...new Set(ids)];
  }
  // Runs once the whole map is read, so one query serves all roles.
  await requireSuitable(client, companyId, map);
  return map;
}

/**
 * Throws at the first account that doesn't fit and returns nothing otherwise. An empty map passes,
 * as there is nothing to go through.
 */
async function requireSuitable(client: Runner, companyId: number, map: AccountMap): Promise<void> {
  const chosen = Object.entries(map) as [AccountRole, number[]][];
  // The company is part of the condition, so another company's account is missing from the result
  // and gets the same answer as one that doesn't exist.
  const { rows } = await client.query<{ id: number; account_name: string; account_type: string }>(
    'SELECT id, account_name, account_type FROM accounts WHERE company_id = $1 AND id = ANY ($2::integer[])',
    [companyId, chosen.flatMap(([, ids]) => ids)],
  );
  // Looked up by id, since the same account may be chosen for several roles and is checked against
  // the types of each.
  const accounts = new Map(rows.map((account) => [account.id, account]));
  for (const [role, ids] of chosen) {
    for (const id of ids) {
      const account = accounts.get(id);
      if (!account) throw badRequest(`Account ${id} was not found in this company`);
      const { label, types } = ROLES[role];
      if (!types.includes(account.account_type))
        throw badRequest(
          `"${account.account_name}" is a ${account.account_type} account and cannot be used as ${label.toLowerCase()}`,
        );
    }
  }
}
