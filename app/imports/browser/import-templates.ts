// Templates of import files, saved by the page itself.
import { saveFile } from '../../frame/browser/downloads.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { type ImportTemplate, importTemplates } from '../common/import-templates.ts';

export const downloadTrialBalanceTemplate = (): void => download('trialBalance');
export const downloadTransactionsTemplate = (): void => download('transactions');
export const downloadAccountsTemplate = (): void => download('accounts');
export const downloadCustomersTemplate = (): void => download('customers');
export const downloadVendorsTemplate = (): void => download('vendors');

/**
 * Looks the template up in importTemplates, so the exports above differ only in their key. The
 * text becomes a File in the page itself, without a request to the server from here. The notice
 * follows at once, without waiting for the download.
 */
function download(template: ImportTemplate): void {
  const { fileName, content, notice } = importTemplates[template];
  saveFile(new File([content], fileName, { type: 'text/csv;charset=utf-8' }));
  showNotice(notice, 'success');
}
