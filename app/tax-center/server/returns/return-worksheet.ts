// The return worksheet: what to enter on each line of the return, with the accounts behind it.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber } from '../../../frame/common/money.ts';
import { isDebitIncreaseType, isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { holdsMeals } from '../../common/returns/line-matching.ts';
import { officialForms } from '../../common/returns/official-lines.ts';
import {
  belongsOnReturn,
  formYearOf,
  growsWithDebits,
  isOfBalanceSheet,
  lineOnReturn,
  type TaxForm,
  type TaxLine,
  type TaxSection,
  taxLineKey,
} from '../../common/returns/tax-lines.ts';
import type { BalanceCheck, ReturnWorksheet, WorksheetLine } from '../../common/returns/tax-year.ts';
import { readTaxFigures, type TaxAccount } from './tax-figures.ts';
import { decimal, type TaxFileRow } from './tax-files.ts';

/**
 * Keeps the sums in cents until `asLine`. The figures, the form and the tax line of each account
 * come from `readTaxFigures`; `LineSum` gathers them by line, and `checksOf` totals the same sums,
 * so the checks agree with the lines above them.
 */
export async function buildReturnWorksheet(companyId: number, taxYear: number): Promise<ReturnWorksheet> {
  const { company, ein, period, basis, form, accounts } = await readTaxFigures(companyId, taxYear);
  // Every line of the form gets its sum before an account is added. The lookups with `!` here and
  // in `checksOf` depend on that.
  const sums = new Map(form.lines.map((line) => [line.key, new LineSum(line)]));
  const unconnected: ReturnWorksheet['unconnected'] = [];
  for (const account of accounts) {
    const line = lineOnReturn(account, form);
    // An account without a line is reported only if the form takes its type and it holds an
    // amount. Others are left out without notice.
    if (line) for (const part of partsOnReturn(account, line, form)) sums.get(part.key)!.add(part.account);
    else if (belongsOnReturn(account.account_type, form) && holdsAnything(account))
      unconnected.push(nameLeftOut(account));
  }
  // Lines keep the order of the form. One whose accounts cancel out to 0 stays here, and
  // `worksheetRows` drops it from the file.
  return {
    company,
    ein,
    period,
    form: form.key,
    formName: form.name,
    formYear: formYearOf(taxYear),
    basis,
    sections: form.sections.map((section) => ({
      title: section.title,
      balanceSheet: isOfBalanceSheet(section),
      lines: section.lines.map((line) => sums.get(line.key)!.asLine()).filter((line) => line.accounts.length > 0),
    })),
    checks: checksOf(form, sums),
    unconnected,
  };
}

/**
 * An account makes one part as a rule; meals can make two, on different lines.
 */
interface PartOnReturn {
  key: string;
  account: TaxAccount;
}

/** What is to be entered for an account. Half of the meals is deducted, and the rest told where the return asks for it. */
function partsOnReturn(account: TaxAccount, line: TaxLine, form: TaxForm): PartOnReturn[] {
  const { key } = line;
  // Three cases: undefined leaves the meals whole, null deducts half and shows the rest nowhere,
  // and a line receives the rest.
  const { nondeductibleMeals: restLine } = officialForms[form.key];
  if (restLine === undefined || !holdsMeals(account.account_name, line, form.key)) return [{ key, account }];
  // Works in cents, so an odd one goes to the deducted half: 10001 gives 5001 and leaves 5000. The
  // rest is a difference and not rounded itself, so that both halves add up to the account.
  const half = Math.round(account.activity / 2);
  const part = (activity: number) => ({ ...account, account_name: `${account.account_name} (half)`, activity });
  const deducted = { key, account: part(half) };
  if (restLine === null) return [deducted];
  return [deducted, { key: taxLineKey(form.key, restLine), account: part(account.activity - half) }];
}

/**
 * An account that was emptied during the year still counts, because of its `begin`.
 */
const holdsAnything = ({ activity, begin, end }: TaxAccount) => activity !== 0 || begin !== 0 || end !== 0;

/** In the sign that accounts of its type usually have. */
export function naturalAmount(accountType: string, debits: number): number {
  // Subtracting from 0 keeps an empty account at 0, where a minus sign would give -0.
  return centsToNumber(isDebitIncreaseType(accountType) ? debits : 0 - debits);
}

function nameLeftOut({ account_number, account_name, account_type, activity, end }: TaxAccount) {
  // Income and expenses carry nothing but `activity`, and all other types have 0 there, so each
  // needs its own figure.
  const debits = isIncomeStatementType(account_type) ? activity : end;
  return { number: account_number, name: account_name, amount: naturalAmount(account_type, debits) };
}

/**
 * Cents. `amount` is the end of the year on lines of the balance sheet and the year's activity on
 * others, where `begin` stays 0.
 */
interface Figures {
  begin: number;
  amount: number;
}

/** The amounts of one line in cents, and those of its accounts, which are told apart by name. */
class LineSum implements Figures {
  begin = 0;
  amount = 0;
  private readonly line: TaxLine;
  /**
   * Accounts of the same name on one line become one entry, under the number of the first.
   */
  private readonly accounts = new Map<string, Figures & { number: string }>();

  constructor(line: TaxLine) {
    this.line = line;
  }

  add(account: TaxAccount): void {
    // Empty accounts must not be listed, since `buildReturnWorksheet` shows each line that has an
    // account.
    if (!holdsAnything(account)) return;
    // Figures arrive as debits less credits. Sales of 4000.75 come in as -400075 and are turned to
    // 400075 on a line that grows with credits.
    const sign = growsWithDebits(this.line) ? 1 : -1;
    const isBalance = isOfBalanceSheet(this.line);
    const [begin, amount] = isBalance ? [account.begin, account.end] : [0, account.activity];
    const { account_name: name, account_number: number } = account;
    const listed = this.accounts.get(name) ?? { number, begin: 0, amount: 0 };
    this.accounts.set(name, listed);
    // The line and the account's entry take the same amounts, so a line is always the sum of what
    // is listed under it.
    for (const sum of [this, listed]) {
      sum.begin += sign * begin;
      sum.amount += sign * amount;
    }
  }

  asLine(): WorksheetLine {
    const { key, line, caption: description, less } = this.line;
    const accounts = Array.from(this.accounts, ([name, { number, begin, amount }]) => {
      return { number, name, begin: centsToNumber(begin), amount: centsToNumber(amount) };
    });
    const [begin, amount] = [centsToNumber(this.begin), centsToNumber(this.amount)];
    return { key, line, description, amount, begin, less, accounts };
  }
}

function checksOf(form: TaxForm, sums: ReadonlyMap<string, LineSum>): ReturnWorksheet['checks'] {
  // Lines marked `less` are entered as positive amounts and subtracted here, as accumulated
  // depreciation is from the assets.
  const total = (kinds: readonly TaxSection['kind'][], figure: keyof Figures): number =>
    form.lines
      .filter((line) => kinds.includes(line.kind))
      .reduce((sum, line) => sum + (line.less ? -1 : 1) * sums.get(line.key)![figure], 0);
  const [income, deductions] = [total(['income'], 'amount'), total(['deductions'], 'amount')];
  const check = (figure: keyof Figures): BalanceCheck => {
    const [assets, others] = [total(['assets'], figure), total(['liabilities', 'equity'], figure)];
    // Whole cents can be compared exactly; after `centsToNumber` fractions could get in the way.
    const balanced = assets === others;
    return { assets: centsToNumber(assets), liabilitiesAndEquity: centsToNumber(others), balanced };
  };
  // Without a balance sheet the key is missing altogether, and `worksheetRows` then leaves out its
  // rows.
  return {
    labels: form.checks,
    totalIncome: centsToNumber(income),
    totalDeductions: centsToNumber(deductions),
    net: centsToNumber(income - deductions),
    ...(form.hasBalanceSheet ? { balanceSheet: { begin: check('begin'), end: check('amount') } } : {}),
  };
}

/** The worksheet as the rows of a file. */
export function worksheetRows(worksheet: ReturnWorksheet): TaxFileRow[] {
  const { company, ein, period, formName, basis, sections, checks, unconnected } = worksheet;
  const { labels, totalIncome, totalDeductions, net, balanceSheet } = checks;
  return [
    ['Return worksheet: amounts to enter, line by line'],
    ['Company', company],
    ['EIN', ein],
    ['Tax year', `${period.start} to ${period.end}`],
    ['Return', formName],
    ['Basis', basis],
    ['Generated', todayLocal()],
    [],
    ...sections.flatMap(({ title, balanceSheet: hasBegin, lines }): TaxFileRow[] => {
      // Sections of the balance sheet have two columns of amounts, all others one. Lines and
      // accounts share this, so their columns match the header.
      const amounts = ({ begin, amount }: { begin: number; amount: number }) =>
        hasBegin ? [decimal(begin), decimal(amount)] : [decimal(amount)];
      return [
        [title],
        ['Line', 'Description', ...(hasBegin ? ['Beginning of year', 'End of year'] : ['Amount'])],
        ...lines
          .filter((line) => line.amount !== 0 || line.begin !== 0)
          .flatMap((line): TaxFileRow[] => [
            [line.line, line.description, ...amounts(line)],
            ...line.accounts.map((account) => ['', `   ${numbered(account)}`, ...amounts(account)]),
          ]),
        [],
      ];
    }),
    ['Check figures'],
    [labels.income, '', decimal(totalIncome)],
    [labels.deductions, '', decimal(totalDeductions)],
    [labels.net, '', decimal(net)],
    ...(balanceSheet ? balanceRows(balanceSheet) : []),
    ...(unconnected.length > 0 ? [[], ['NOT ON THE RETURN: accounts with no tax line']] : []),
    ...unconnected.map((account) => ['', numbered(account), decimal(account.amount)]),
  ];
}

const balanceRows = ({ begin, end }: { begin: BalanceCheck; end: BalanceCheck }): TaxFileRow[] => [
  ['Total assets', '', decimal(begin.assets), decimal(end.assets)],
  ['Total liabilities and equity', '', decimal(begin.liabilitiesAndEquity), decimal(end.liabilitiesAndEquity)],
];

/**
 * Retained earnings that stand on no account have an empty number.
 */
const numbered = ({ number, name }: { number: string; name: string }) => (number ? `${number} ${name}` : name);
