// What the reports choose accounts, customers and vendors from.
import { accountList, customerList, vendorList } from '../../frame/browser/lists.ts';
import { populateReportEntitySelect } from './report-bar.ts';

/** Reads the lists that are still empty, then lets the reports offer what they hold. */
export async function loadAccountsForReports(): Promise<void> {
  const missing = [customerList, vendorList, accountList].filter((list) => list.current().length === 0);
  await Promise.all(missing.map((list) => list.load()));
  await populateReportEntitySelect();
}
