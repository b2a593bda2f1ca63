import { request } from '../../../frame/browser/request.ts';
import type { UnclosedYear } from '../../common/fiscal-years.ts';
import { journalChanged } from '../journal/journal-changes.ts';

export function readUnclosedYears(): Promise<UnclosedYear[]> {
  return request('GET', '/api/accounting/unclosed-years-preview');
}

export function closeYear(yearEnd: string, notes?: string): Promise<{ netIncome: number }> {
  return request('POST', '/api/accounting/close-year', { fiscalYearEnd: yearEnd, notes });
}

/**
 * Changes one year after the other, also after one has failed, and answers the failures. Whoever shows balances then
 * reads them again.
 */
export async function changeYears<Year>(
  years: readonly Year[],
  change: (year: Year) => Promise<unknown>,
): Promise<{ item: Year; error: Error }[]> {
  const failures: { item: Year; error: Error }[] = [];
  for (const year of years) {
    try {
      await change(year);
    } catch (error) {
      console.error('A fiscal year could not be changed:', year, error);
      failures.push({ item: year, error: error as Error });
    }
  }
  // Closing entries move the balances of income, expenses and equity.
  journalChanged();
  return failures;
}
