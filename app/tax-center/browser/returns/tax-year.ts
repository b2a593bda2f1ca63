// The tax year and the return that the tax center shows. Every tab and every request is for these.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { yearEndParts } from '../../../ledger/common/fiscal-years.ts';
import { newestFormYear } from '../../common/returns/official-lines.ts';
import { formYearOf, likelyForm, type TaxForm, taxLineCatalogue } from '../../common/returns/tax-lines.ts';

export const thisYear = (): number => Number(todayLocal().slice(0, 4));

export const shown = { taxYear: thisYear(), form: likelyForm(null, null) };
publishValue('currentTaxYear', () => shown.taxYear);

/** For views that have a year of their own. */
export const shownYear = () => ({ year: String(shown.taxYear) });

publishValue('TaxLineMapper', () => taxLineCatalogue(shown.taxYear));

/** The chosen return as the year's forms print it. */
export const shownForm = (): TaxForm => taxLineCatalogue(shown.taxYear).FORMS[shown.form];

/** Without an answer it stays with Schedule C. */
export async function readForm(): Promise<void> {
  const chosen = await request('GET', '/api/tax/form').catch(() => null);
  shown.form = likelyForm(chosen?.tax_form ?? null, chosen?.reporting_standard ?? null);
}

/** What people must know where a year has no forms of its own yet. */
export function describeFormYear(): string | null {
  const year = formYearOf(shown.taxYear);
  if (year === shown.taxYear) return null;
  return year === newestFormYear
    ? `The lines are those of the ${year} forms: the ones for ${shown.taxYear} aren't known here yet. Compare the line numbers.`
    : `The lines are those of the ${year} forms, the oldest ones known here. Compare the line numbers.`;
}

/** Whoever closes the books in June gets other figures here than in the statements. */
export function describeYearEnd(): string | null {
  const [month, day] = yearEndParts(state.company?.fiscal_year_end);
  if (month === 12 && day === 31) return null;
  return `Your books end on ${month}/${day}. The tax center works with calendar years: these are the figures from January 1 to December 31, ${shown.taxYear}.`;
}
