// What the reports choose accounts, customers and vendors from.
import { accountList, customerList, loadUnknown, vendorList } from '../../frame/browser/lists.ts';
import { populateReportEntitySelect } from './report-bar.ts';

/** Reads the lists that are still empty, then lets the reports offer what they hold. */
export async function loadAccountsForReports(): Promise<void> {
  await loadUnknown(customerList, vendorList, accountList);
  await populateReportEntitySelect();
}
