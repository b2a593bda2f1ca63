// What later areas add to the reports, beside reports and tiles of their own.
import { placeFor } from '../../frame/browser/places.ts';

/** Opens what a company has in place of the two usual statements. One that is missing is the usual one. */
interface OwnStatements {
  incomeStatement?(): unknown;
  balanceSheet?(): unknown;
}

/** By the reporting standards that have them: those of non-profits and of governments. */
export const ownStatements = { fasb_958: placeFor<OwnStatements>(), gasb: placeFor<OwnStatements>() };
