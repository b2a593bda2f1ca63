// Reports over several companies. Each company's figures come from the same functions as its own statements.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { companiesOpenTo } from '../../../frame/server/access/guards.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { readId, type SignedInCall } from '../../../frame/server/routes.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { fiscalYearContaining } from '../../../ledger/common/fiscal-years.ts';
import { balanceSections, incomeSections, sectionOf } from '../../../reports/common/sections.ts';
import type { AccountingMethod, IncomeTotals } from '../../../reports/common/statements.ts';
import {
  type ReportCompany,
  type ReportScope,
  readPeriod,
  readReportCompany,
  readReportDate,
  readScope,
} from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import { readBalanceSheets } from '../../../reports/server/statements/balance-sheet.ts';
import { readIncomeStatements } from '../../../reports/server/statements/income-statement.ts';
import {
  type ByCompany,
  type ChosenCompany,
  type ClientSummary,
  type CombinedTrialBalance,
  type CompanyComparison,
  type CompanyMetrics,
  type ComparativeIncome,
  type ConsolidatedBalance,
  type ConsolidatedIncome,
  type MergedAccount,
  mergedType,
} from '../../common/consolidated-reports.ts';

/** The companies that the body names, by name. Each has to be one whose books the caller may read. */
async function readChosen(call: SignedInCall): Promise<ChosenCompany[]> {
  const { companyIds } = fieldsOf(call.body);
  if (!Array.isArray(companyIds) || companyIds.length === 0) throw badRequest('At least one company must be selected');
  // An id that cannot be read becomes 0 instead of being dropped. The list keeps its length, so
  // the comparison below still notices it.
  const chosen = await companiesOpenTo(
    call,
    companyIds.map((id) => readId(id) ?? 0),
    'read',
  );
  // One company short refuses the whole report, because figures that silently lacked a company
  // would look complete.
  if (chosen.length !== companyIds.length) throw forbidden('Access denied to one or more companies');
  return chosen;
}

/**
 * What a report carries for each company: its identity as chosen by the caller, its report
 * settings and the scope that the statement readers take.
 */
interface Books extends ChosenCompany, Omit<ReportCompany, 'name'> {
  scope: ReportScope;
}

/**
 * Figures are only added up on one basis: the one that the body names, else that of all the companies, else accrual. With
 * `own`, each company keeps its own.
 */
async function openBooks(
  client: Runner,
  call: SignedInCall,
  chosen: readonly ChosenCompany[],
  which: 'common' | 'own',
): Promise<Books[]> {
  const companies: (ChosenCompany & ReportCompany)[] = [];
  // Read one after another, as they share one client. id and name are written last, so those of
  // the chosen company win over whatever the settings hold.
  for (const { id, name } of chosen) companies.push({ ...(await readReportCompany(client, id)), id, name });
  // Two companies on cash and one on accrual give accrual for all three; cash needs every one of
  // them.
  const common: AccountingMethod = companies.every(({ basis }) => basis === 'cash') ? 'cash' : 'accrual';
  const { accountingMethod } = fieldsOf(call.body);
  return companies.map((company) => {
    const basis = which === 'own' ? company.basis : common;
    // Only the company's id and the accounting method are passed on, so nothing else in the
    // request can shape the scope.
    const scope = readScope({ companyId: company.id, query: {}, body: { accountingMethod } }, basis);
    return { ...company, scope };
  });
}

/**
 * The dates hold for all the chosen companies alike, so no single company is named, and with an
 * empty query only the body counts.
 */
const datesOf = ({ body }: SignedInCall) => ({ companyId: 0, query: {}, body });
const periodOf = (call: SignedInCall) => readPeriod(datesOf(call), ['startDate', 'endDate']);
const dayOf = (call: SignedInCall) => readReportDate(datesOf(call), 'asOfDate') ?? todayLocal();

/** Accounts of the same type and name, with what each company has on them. */
class MergedAccounts {
  /**
   * Amounts are added up in whole cents and become decimal numbers only in list(), so that
   * rounding errors of fractions cannot build up.
   */
  private readonly accounts = new Map<string, MergedAccount & { cents: Map<number, number> }>();

  /** A company may have several accounts of one name, below different parents. */
  add(
    companyId: number,
    account: Pick<MergedAccount, 'accountName' | 'accountNumber' | 'accountType'>,
    cents: number,
  ): void {
    const { accountName, accountNumber, accountType } = account;
    // JSON keeps type and name apart, so two different pairs cannot run together into one key. The
    // text has to match exactly: "Rent" and "rent" stay two lines.
    const key = JSON.stringify([accountType, accountName]);
    const merged = this.accounts.get(key) ?? {
      accountName,
      accountNumber,
      accountType,
      balances: {},
      cents: new Map(),
    };
    this.accounts.set(key, merged);
    // The first number found stays: null, then 4000, then 4100 leaves 4000. The order in which
    // accounts are added therefore matters.
    merged.accountNumber ??= accountNumber;
    // Adds to what is there: two accounts "Supplies" of one company with 1050 and 250 cents make
    // 1300.
    merged.cents.set(companyId, (merged.cents.get(companyId) ?? 0) + cents);
  }

  /** By their numbers, then those without one by their names. */
  list(): MergedAccount[] {
    // Numeric comparison puts account 900 before 1000, which plain text order would not.
    const { compare } = new Intl.Collator('en', { numeric: true });
    // Drops the working sums and fills balances from them. A company without such an account has
    // no entry, which differs from an entry of 0.
    const accounts = [...this.accounts.values()].map(({ cents, ...account }) => ({
      ...account,
      balances: Object.fromEntries([...cents].map(([companyId, amount]) => [companyId, centsToNumber(amount)])),
    }));
    return accounts.sort((one, other) => {
      if (one.accountNumber && other.accountNumber)
        return compare(one.accountNumber, other.accountNumber) || compare(one.accountName, other.accountName);
      if (one.accountNumber || other.accountNumber) return one.accountNumber ? -1 : 1;
      return compare(one.accountName, other.accountName);
    });
  }
}

/** The balances kept on the accounts, which are those of today: the date only labels them. */
export async function combineTrialBalances(call: SignedInCall): Promise<CombinedTrialBalance> {
  const companies = await readChosen(call);
  // Inactive accounts are included, since their balances belong to the totals too. The order also
  // decides which number a merged account shows, as the first one is kept.
  const { rows } = await database.query<
    Pick<MergedAccount, 'accountName' | 'accountNumber' | 'accountType'> & { companyId: number; balance: string }
  >(
    `SELECT account_name AS "accountName", account_type AS "accountType", account_number AS "accountNumber",
       company_id AS "companyId", balance
     FROM accounts WHERE company_id = ANY ($1) ORDER BY account_number NULLS LAST, account_name, id`,
    [companies.map((company) => company.id)],
  );
  const merged = new MergedAccounts();
  // Each company starts at zero, so one without accounts still appears in the totals. The lookup
  // below finds an entry for each row, as the query returns these companies only.
  const totals = new Map(companies.map(({ id }) => [id, { debits: 0, credits: 0 }]));
  for (const { companyId, balance, ...account } of rows) {
    const cents = toCents(balance) ?? 0;
    merged.add(companyId, account, cents);
    // The type picks the side, not the sign: a balance of -50.00 on a debit type lowers the debits
    // by 5000 cents and leaves the credits alone.
    totals.get(companyId)![isDebitIncreaseType(account.accountType) ? 'debits' : 'credits'] += cents;
  }
  return {
    companies,
    accounts: merged.list(),
    totals: byCompany(totals, ({ debits, credits }) => ({
      debits: centsToNumber(debits),
      credits: centsToNumber(credits),
    })),
    asOfDate: dayOf(call),
  };
}

/**
 * Turns a map by company id into a plain object, which can be sent as JSON where a Map would come
 * out empty.
 */
function byCompany<Value, Answer>(values: Map<number, Value>, write: (value: Value) => Answer): ByCompany<Answer> {
  return Object.fromEntries([...values].map(([companyId, value]) => [companyId, write(value)]));
}

const incomeSectionNames = Object.keys(incomeSections) as (keyof typeof incomeSections)[];
const balanceSectionNames = Object.keys(balanceSections) as (keyof typeof balanceSections)[];

/**
 * Companies and period are read before the snapshot opens, so bad input is refused first. Inside
 * it each company's statement is read on the common basis; its lines go into the merged accounts,
 * while its totals are kept per company just as the statement gives them.
 */
export async function consolidateIncome(call: SignedInCall): Promise<ConsolidatedIncome> {
  const companies = await readChosen(call);
  const period = periodOf(call);
  return reportSnapshot(async (client) => {
    const merged = new MergedAccounts();
    const totals: ByCompany<IncomeTotals> = {};
    const books = await openBooks(client, call, companies, 'common');
    for (const { id, scope } of books) {
      const statement = (await readIncomeStatements(client, scope, [period]))[0]!;
      totals[id] = statement.totals;
      for (const section of incomeSectionNames) {
        // All accounts of a section take the section's first type. Without that, accounts of one
        // name but of two types within the section would stay separate lines.
        const accountType = incomeSections[section].types[0];
        for (const account of statement[section])
          merged.add(id, { ...account, accountType }, toCents(account.periodActivity)!);
      }
    }
    // The basis is common to all the books, so the first speaks for the rest. There is a first one
    // because readChosen refuses an empty list.
    const accountingMethod = books[0]!.scope.basis;
    return { companies, startDate: period.from, endDate: period.to, accountingMethod, accounts: merged.list(), totals };
  });
}

/**
 * Takes the same path as consolidateIncome, for one day instead of a period, and then splits the
 * merged accounts into the sections of a balance sheet. Each sheet is read with the company's own
 * fiscal year end, as these may differ.
 */
export async function consolidateBalance(call: SignedInCall): Promise<ConsolidatedBalance> {
  const companies = await readChosen(call);
  const asOfDate = dayOf(call);
  return reportSnapshot(async (client) => {
    const merged = new MergedAccounts();
    const totals: ConsolidatedBalance['totals'] = {};
    const books = await openBooks(client, call, companies, 'common');
    for (const { id, scope, fiscalYearEnd } of books) {
      const sheet = (await readBalanceSheets(client, scope, fiscalYearEnd, [asOfDate]))[0]!;
      totals[id] = sheet.totals;
      // The type is mapped before merging because it is part of the key: accounts of one name
      // whose types map to the same one fall together.
      for (const account of balanceSectionNames.flatMap((section) => sheet[section]))
        merged.add(id, { ...account, accountType: mergedType(account.accountType) }, toCents(account.balance)!);
    }
    // Grouping comes after list(), so each section keeps the order by account number.
    const bySection = Map.groupBy(merged.list(), (account) => sectionOf(account.accountType));
    // Sections without accounts get an empty list, so the answer has each section whatever the
    // companies hold.
    const sections = Object.fromEntries(balanceSectionNames.map((name) => [name, bySection.get(name) ?? []]));
    return {
      companies,
      asOfDate,
      accountingMethod: books[0]!.scope.basis,
      sections: sections as ConsolidatedBalance['sections'],
      totals,
    };
  });
}

/**
 * Sets the companies side by side and adds nothing up across them, which is why the books are
 * opened with 'own' and each entry names its accounting method.
 */
export async function compareIncome(call: SignedInCall): Promise<ComparativeIncome> {
  const companies = await readChosen(call);
  const period = periodOf(call);
  return reportSnapshot(async (client) => {
    const compared: ComparativeIncome['companies'] = [];
    for (const { id, name, scope } of await openBooks(client, call, companies, 'own')) {
      const statement = (await readIncomeStatements(client, scope, [period]))[0]!;
      // Makes pairs of section name and lines, which become fields of the company's entry below.
      // Accounts without activity in the period are left out; the totals are not affected, as they
      // come from the statement.
      const sections = incomeSectionNames.map((section) => [
        section,
        statement[section]
          .filter((account) => account.periodActivity !== 0)
          .map((account) => ({ name: account.accountName, balance: account.periodActivity })),
      ]);
      const { accountingMethod, totals } = statement;
      compared.push({ id, name, accountingMethod, totals, ...Object.fromEntries(sections) });
    }
    return { startDate: period.from, endDate: period.to, companies: compared };
  });
}

/**
 * Balances and last entry dates of all the companies come from one query. Income is read company
 * by company, because each has its own fiscal year and basis.
 */
export async function summarizeClients(call: SignedInCall): Promise<ClientSummary> {
  const companies = await readChosen(call);
  const today = todayLocal();
  return reportSnapshot(async (client) => {
    // Entries dated after today are taken back out of the stored balances. A bank balance of 800
    // that includes a check of 200 for next week has later = -200, so cash is 800 + 200 = 1000.
    // Payables grow with credits, so the sign turns: 500 with a future bill of 300 gives 500 - 300
    // = 200. The left joins keep a company that has none of these accounts, with zeros.
    const { rows } = await client.query<{
      id: number;
      cash: string;
      receivables: string;
      payables: string;
      last: string;
    }>(
      `SELECT company.id,
         COALESCE(sum(balance - later) FILTER (WHERE account_type = 'Bank'), 0) AS cash,
         COALESCE(sum(balance - later) FILTER (WHERE account_type = 'Accounts Receivable'), 0) AS receivables,
         COALESCE(sum(balance + later) FILTER (WHERE account_type = 'Accounts Payable'), 0) AS payables,
         (SELECT max(transaction_date) FROM transactions WHERE company_id = company.id) AS last
       FROM companies company LEFT JOIN accounts account ON account.company_id = company.id
         AND account_type IN ('Bank', 'Accounts Receivable', 'Accounts Payable')
       -- Checks and bills may be dated ahead.
       LEFT JOIN LATERAL (
         SELECT COALESCE(sum(debit - credit), 0) AS later FROM transaction_entries
         WHERE account_id = account.id AND transaction_date > $2
       ) ahead ON TRUE
       WHERE company.id = ANY ($1) GROUP BY company.id`,
      [companies.map((company) => company.id), today],
    );
    const balances = new Map(rows.map((row) => [row.id, row]));
    const summaries: ClientSummary['companies'] = [];
    for (const { id, name, scope, fiscalYearEnd } of await openBooks(client, call, companies, 'own')) {
      // The fiscal year so far: if it ends on 30 June and today is 2025-03-10, the period is
      // 2024-07-01 to 2025-03-10.
      const year = { from: fiscalYearContaining(today, fiscalYearEnd).start, to: today };
      const { totals } = (await readIncomeStatements(client, scope, [year]))[0]!;
      // The query gives one row for each chosen company, so the lookup finds one. last is null
      // where a company has no transactions.
      const { cash, receivables, payables, last } = balances.get(id)!;
      // The sums arrive as strings and are converted here; the income figures are numbers already.
      summaries.push({
        ...{ id, name, cash: Number(cash), receivables: Number(receivables), payables: Number(payables) },
        ...{ income: totals.totalIncome, netIncome: totals.netIncome, lastEntryDate: last },
      });
    }
    return { asOfDate: today, companies: summaries };
  });
}

/** A period, usually this calendar year up to today, beside the same days a year before. */
export async function compareCompanies(call: SignedInCall): Promise<CompanyComparison> {
  const companies = await readChosen(call);
  const current = periodOf(call);
  const previous = { from: yearBefore(current.from), to: yearBefore(current.to) };
  return reportSnapshot(async (client) => {
    const compared: CompanyComparison['companies'] = [];
    for (const { id, name, scope, fiscalYearEnd } of await openBooks(client, call, companies, 'own')) {
      // Both periods go into one call, and the statements are taken in the order in which the
      // periods were given.
      const [now, before] = await readIncomeStatements(client, scope, [current, previous]);
      // Assets, liabilities and equity are those of the current period's last day; no earlier
      // sheet is read to compare them with.
      const { totals } = (await readBalanceSheets(client, scope, fiscalYearEnd, [current.to]))[0]!;
      compared.push({
        ...{ id, name, current: metricsOf(now!.totals), previous: metricsOf(before!.totals) },
        ...{ assets: totals.totalAssets, liabilities: totals.totalLiabilities, equity: totals.totalEquity },
      });
    }
    return { startDate: current.from, endDate: current.to, companies: compared };
  });
}

/**
 * Works on the text of the date: 2025-03-31 becomes 2024-03-31. 29 February has no counterpart a
 * year earlier, so 2024-02-29 becomes 2023-02-28.
 */
const yearBefore = (date: string) =>
  `${Number(date.slice(0, 4)) - 1}${date.slice(4) === '-02-29' ? '-02-28' : date.slice(4)}`;

/**
 * Expenses are what lies between revenue and net income, so the three figures agree to the cent:
 * income 1000.00, other income 50.00 and net income 300.00 give revenue 1050.00 and expenses
 * 750.00. Every kind of cost that the net income takes off is thereby included.
 */
function metricsOf({ totalIncome, totalOtherIncome, netIncome }: IncomeTotals): CompanyMetrics {
  const revenue = toCents(totalIncome)! + toCents(totalOtherIncome)!;
  const net = toCents(netIncome)!;
  return { revenue: centsToNumber(revenue), expenses: centsToNumber(revenue - net), netIncome: centsToNumber(net) };
}
