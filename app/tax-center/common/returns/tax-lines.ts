// The returns with their lines, as one tax year's forms print them. Page and server read the same catalogue, so that both
// label a line alike.
import { isIncomeStatementType } from '../../../ledger/common/account-types.ts';
import { normalizeTaxLine } from '../../../ledger/common/tax-line.ts';
import { newestFormYear, type OfficialSection, officialForms, type ReturnForm } from './official-lines.ts';

export interface TaxLine {
  /** What accounts keep in `tax_line`. */
  key: string;
  /** As the return prints it. */
  line: string;
  caption: string;
  /** Number and caption, for people. */
  label: string;
  /** The return takes it off. Its amount is above 0 all the same. */
  less: boolean;
  kind: OfficialSection['kind'];
}

export interface TaxSection {
  title: string;
  kind: OfficialSection['kind'];
  lines: TaxLine[];
}

export interface TaxForm {
  key: ReturnForm;
  name: string;
  hasBalanceSheet: boolean;
  checks: { income: string; deductions: string; net: string };
  sections: TaxSection[];
  /** Of all sections, in the order of the return. */
  lines: TaxLine[];
}

export interface TaxLineCatalogue {
  FORMS: Record<ReturnForm, TaxForm>;
  /** The lines of all forms by their keys. */
  ALL: Map<string, TaxLine>;
  /** The key itself where no form has it; empty text for none. */
  labelFor(key: string | null | undefined): string;
}

export const TAX_FORMS = Object.keys(officialForms) as ReturnForm[];

export const isReturnForm = (form: unknown): form is ReturnForm => TAX_FORMS.includes(form as ReturnForm);

const catalogues = new Map<number, TaxLineCatalogue>();

/** A year without forms of its own has the last ones that are known, see `formYearOf`. */
export function taxLineCatalogue(taxYear: number = newestFormYear): TaxLineCatalogue {
  const year = formYearOf(taxYear);
  const known = catalogues.get(year);
  if (known) return known;
  const FORMS = Object.fromEntries(TAX_FORMS.map((form) => [form, readForm(form, year)])) as TaxLineCatalogue['FORMS'];
  const ALL = new Map(Object.values(FORMS).flatMap((form) => form.lines.map((line) => [line.key, line] as const)));
  const labelFor = (key: string | null | undefined) => (key ? (ALL.get(key)?.label ?? key) : '');
  const catalogue = { FORMS, ALL, labelFor };
  catalogues.set(year, catalogue);
  return catalogue;
}

const oldestFormYear = 2022;

export const formYearOf = (taxYear: number): number => Math.min(Math.max(taxYear, oldestFormYear), newestFormYear);

function readForm(form: ReturnForm, year: number): TaxForm {
  const { name, checks, sections: official } = officialForms[form];
  const sections = official.map(({ title, place, kind, lines }) => ({
    title,
    kind,
    lines: lines.flatMap(([key, numbers, caption, less]): TaxLine[] => {
      const line = typeof numbers === 'string' ? numbers : printedIn(numbers, year);
      if (!line) return [];
      const label = `${place ? `${place}, line` : 'Line'} ${line}: ${caption}`;
      return [{ key: taxLineKey(form, key), line, caption, label, less: less === 'less', kind }];
    }),
  }));
  const hasBalanceSheet = sections.some(isOfBalanceSheet);
  return { key: form, name, checks, hasBalanceSheet, sections, lines: sections.flatMap((section) => section.lines) };
}

function printedIn(numbers: Record<number, string>, year: number): string | undefined {
  const first = Object.keys(numbers).findLast((from) => Number(from) <= year);
  return first && numbers[Number(first)];
}

/** Lines of Schedule C are kept by their bare keys, as older versions kept them. */
export const taxLineKey = (form: ReturnForm, line: string): string =>
  form === 'schedule_c' ? line : `${form}:${line}`;

export const isOfBalanceSheet = ({ kind }: Pick<TaxSection, 'kind'>): boolean =>
  kind === 'assets' || kind === 'liabilities' || kind === 'equity';

/** Whether a debit makes the amount on the line grow. */
export const growsWithDebits = ({ kind, less }: TaxLine): boolean =>
  (kind === 'deductions' || kind === 'assets') !== less;

/** Accounts of the balance sheet have no place among income and deductions, nor the other way round. */
export const suitsLine = (accountType: string, line: TaxLine): boolean =>
  isIncomeStatementType(accountType) !== isOfBalanceSheet(line);

/** On Schedule C only income and expenses are reported. */
export const belongsOnReturn = (accountType: string, form: TaxForm): boolean =>
  form.hasBalanceSheet || isIncomeStatementType(accountType);

/** The line of this return to which the account is connected; those of other returns don't count. */
export function lineOnReturn(
  account: { account_type: string; tax_line: string | null },
  form: TaxForm,
): TaxLine | undefined {
  // Older versions and imports stored keys as they came.
  const key = normalizeTaxLine(account.tax_line);
  const line = key === null ? undefined : form.lines.find((each) => each.key === key);
  return line && suitsLine(account.account_type, line) ? line : undefined;
}

/** The return that a company is likely to file, until somebody chooses one. */
export function likelyForm(form: string | null, reportingStandard: string | null): ReturnForm {
  if (isReturnForm(form)) return form;
  return reportingStandard?.toLowerCase() === 'fasb_958' ? 'f990' : 'schedule_c';
}
