// The year on which the 1099 center works, and how its answers reach the user.
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { publishValue } from '../../../frame/browser/publish.ts';
import { RequestError } from '../../../frame/browser/request.ts';

export const thisYear = () => Number(todayLocal().slice(0, 4));

export const center = { taxYear: thisYear() };

publishValue(
  'current1099TaxYear',
  () => center.taxYear,
  (year: number) => {
    center.taxYear = year;
  },
);

/** Shows why something failed, in the server's words where it has any. */
export function complain(error: unknown, prefix = 'Error: ', noReason?: string): void {
  showFailure(error, prefix, noReason && `${prefix}${noReason}`);
}

/** What the server has to say against a request, or null when none of it arrived. */
export const refusalIn = (error: unknown): string | null => (error instanceof RequestError ? error.message : null);

/** Only the last four digits are shown; what is too short to be a number stands as it is. */
export function maskTin(tin: string | null | undefined): string {
  const signs = (tin ?? '').replace(/[^\dX]/g, '');
  return signs.length >= 4 ? `***-**-${signs.slice(-4)}` : (tin ?? '');
}
