// Reads the reports that tell what a company had on one day: a trial balance with its two columns, and a balance sheet, whose
// sections tell the types of the accounts.
import { centsToNumber } from '../../frame/common/money.ts';
import { type DecimalSign, findDecimalSign } from '../../frame/common/written-amounts.ts';
import { areWrittenBelow, centsOf, mostRowsAbove } from './file-values.ts';
import type { OpeningBalance } from './migration-answers.ts';

export interface ReadBalance extends OpeningBalance {
  /** What a section of the report says; it comes back with the record. */
  accountType?: string;
}

export class UnreadableReport extends Error {}

type Rows = readonly (readonly string[])[];

export function readTrialBalance(rows: Rows): ReadBalance[] {
  const find = (cells: readonly string[], word: RegExp) => cells.findIndex((cell) => word.test(cell.trim()));
  const top = rows
    .slice(0, mostRowsAbove)
    .findIndex((cells) => find(cells, /^debit/i) >= 0 && find(cells, /^credit/i) >= 0);
  if (top < 0)
    throw new UnreadableReport(
      'This file has no columns "Debit" and "Credit". Export the trial balance as it is shown.',
    );
  const headings = rows[top]!;
  // Beside what a month has moved, some reports show in further columns what the accounts hold.
  const [debit, credit] = ['debit', 'credit'].map((side) => {
    const whole = find(headings, new RegExp(`${side}.*year to date|ytd ${side}`, 'i'));
    return whole >= 0 ? whole : find(headings, new RegExp(`^${side}`, 'i'));
  }) as [number, number];
  const number = find(headings, /^account (number|no\.?|code|#)$/i);
  const named = find(headings, /^(account|account name|full name|name)$/i);
  const body = rows.slice(top + 1);
  // The column of names often has no heading, and the word "Total" stands before it.
  const filled = headings.map((_, place) => body.filter((cells) => cells[place]?.trim()).length);
  const unnamed = filled.map((count, place) => (place < debit && place !== number ? count : 0));
  const name = named >= 0 ? named : unnamed.indexOf(Math.max(...unnamed));
  const sign = findDecimalSign(body.flatMap((cells) => [cells[debit] ?? '', cells[credit] ?? '']));
  const creditSide = areWrittenBelow(body.map((cells) => cells[credit] ?? '')) ? -1 : 1;
  const names = new Set(body.map((cells) => (cells[name] ?? '').trim().toLowerCase()));
  // An account may well be called "Total Care Insurance".
  const isSum = (text: string) => {
    const [, summed] = /^total(?:\s+for)?\b\s*(.*)$/i.exec(text) ?? [];
    return summed !== undefined && (summed === '' || names.has(summed.toLowerCase()));
  };
  const records = body.flatMap((cells) => {
    const accountName = (cells[name] ?? '').trim();
    const amounts = [cells[debit] ?? '', cells[credit] ?? ''].map((amount) => amount.trim());
    if (accountName === '' || isSum(accountName) || amounts.every((amount) => amount === '')) return [];
    const debitCents = readCents(amounts[0]!, sign, accountName);
    const creditCents = creditSide * readCents(amounts[1]!, sign, accountName) + 0;
    return [balanceOf(accountName, (cells[number] ?? '').trim(), debitCents - creditCents, debitCents, creditCents)];
  });
  const areNumbered = records.filter((record) => numberBehind.test(record.accountName)).length > records.length / 2;
  if (number >= 0 || !areNumbered) return records;
  return records.map((record) => {
    const [, accountName = record.accountName, accountNumber = null] = numberBehind.exec(record.accountName) ?? [];
    return { ...record, accountName, accountNumber };
  });
}

/** 'Sales (200)', where most accounts are written so: of 'Truck Loan (2019)' alone it is a part of the name. */
const numberBehind = /^(.+?)\s*\((\w*\d\w*)\)$/;

function readCents(text: string, sign: DecimalSign, name: string): number {
  const cents = centsOf(text, sign);
  if (cents === null) throw new UnreadableReport(`The amount "${text}" of ${name} can't be read`);
  return cents;
}

function balanceOf(
  accountName: string,
  accountNumber: string,
  cents: number,
  debit = Math.max(cents, 0),
  credit = Math.max(-cents, 0),
): ReadBalance {
  return {
    accountNumber: accountNumber || null,
    accountName,
    ...{ debit: centsToNumber(debit), credit: centsToNumber(credit), balance: centsToNumber(cents) },
  };
}

export interface ReadBalanceSheet {
  records: ReadBalance[];
  /** Accounts that head others. */
  parentAccounts: { name: string; accountType: string }[];
}

const sections: readonly string[] = [
  ...['assets', 'current assets', 'checking/savings', 'bank accounts', 'accounts receivable', 'other current assets'],
  ...[
    'fixed assets',
    'other assets',
    'liabilities & equity',
    'liabilities and equity',
    'liabilities',
    'current liabilities',
  ],
  ...[
    'accounts payable',
    'credit cards',
    'other current liabilities',
    'long term liabilities',
    'long-term liabilities',
    'equity',
  ],
];

/** The first rule that applies to the open sections, which are in lower case. */
export function getAccountTypeFromSections(open: readonly string[]): string {
  const has = (section: string) => open.some((name) => name.toLowerCase().replaceAll('-', ' ') === section);
  const rules: [boolean, string][] = [
    [has('checking/savings') || has('bank accounts'), 'Bank'],
    [has('accounts receivable') && has('assets'), 'Accounts Receivable'],
    [has('other current assets'), 'Other Current Asset'],
    [has('fixed assets'), 'Fixed Asset'],
    [has('other assets'), 'Other Asset'],
    [has('accounts payable'), 'Accounts Payable'],
    [has('other current liabilities'), 'Other Current Liability'],
    [has('long term liabilities'), 'Long-Term Liability'],
    [has('equity'), 'Equity'],
    [has('current assets'), 'Other Current Asset'],
    [has('current liabilities'), 'Other Current Liability'],
    [has('assets'), 'Other Asset'],
    [has('liabilities'), 'Other Current Liability'],
  ];
  return rules.find(([applies]) => applies)?.[1] ?? 'Other Asset';
}

const creditTypes = ['Accounts Payable', 'Other Current Liability', 'Long-Term Liability', 'Equity'];

export function readBalanceSheet(rows: Rows): ReadBalanceSheet {
  const read = rows.flatMap((cells) => {
    const filled = cells.map((cell) => cell.trim()).filter((cell) => cell !== '');
    const [label, ...rest] = filled;
    return label === undefined ? [] : [{ label, amount: rest.at(-1) ?? '', count: rest.length }];
  });
  const start = read.findIndex(({ label }) => /^assets$/i.test(label));
  if (start < 0) throw new UnreadableReport('This file is no balance sheet: no row of it says "Assets".');
  if (read.slice(start).some(({ count }) => count > 1))
    throw new UnreadableReport(
      'This balance sheet compares several days or shows shares. Export it with the amounts of the migration date alone.',
    );
  const lines = withBankSection(read);
  const sign = findDecimalSign(lines.map(({ amount }) => amount));
  const open: string[] = [];
  const sheet: ReadBalanceSheet = { records: [], parentAccounts: [] };
  for (const { label, amount } of lines.slice(start)) {
    // The same as the whole equity, which some reports tell before its accounts.
    if (open.length === 0 && /^net assets$/i.test(label)) continue;
    const [, ended] = /^total(?:\s+for)?\s+(.+)$/i.exec(label) ?? [];
    if (ended !== undefined) {
      const place = open.findLastIndex((name) => name.toLowerCase() === ended.toLowerCase());
      if (place >= 0) open.length = place;
      continue;
    }
    const accountType = getAccountTypeFromSections(open);
    const parents = open.filter((name) => !sections.includes(name.toLowerCase()));
    if (amount === '') {
      if (!sections.includes(label.toLowerCase()))
        sheet.parentAccounts.push({ name: [...parents, label].join(':'), accountType });
      open.push(label);
      continue;
    }
    const cents = readCents(amount, sign, label) * (creditTypes.includes(accountType) ? -1 : 1);
    // What was earned in the year so far is no account of its own there.
    const isResult = /^(net income|current year earnings)$/i.test(label) && accountType === 'Equity';
    // What an account holds besides those below it.
    const isOwn = parents.length > 0 && label === `${parents.at(-1)} - Other`;
    const name = isResult ? 'Retained Earnings' : [...parents, ...(isOwn ? [] : [label])].join(':');
    sheet.records.push({ ...balanceOf(name, '', cents + 0), accountType });
  }
  return sheet;
}

/** Some products call the section of their bank accounts "Bank", as others call an account that heads some. */
function withBankSection<Line extends { label: string }>(lines: readonly Line[]): readonly Line[] {
  if (lines.some(({ label }) => /^(checking\/savings|bank accounts)$/i.test(label))) return lines;
  return lines.map((line) => ({ ...line, label: line.label.replace(/^(total )?bank$/i, '$1Bank Accounts') }));
}
