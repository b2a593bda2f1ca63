// The invoice in the view on paper, or as the PDF that the browser's print dialog makes of it. The page comes from the
// server, so it shows the invoice as it is now.

import { printViaRoute } from '../../../checks/browser/printing/print-routing.ts';
import { hasDesktopOperation } from '../../../frame/browser/desktop-bridge.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { requestFile } from '../../../frame/browser/request.ts';

/** Goes straight to the printer that the desktop shell has for invoices, where there is one. */
export async function printInvoice(invoiceId: number): Promise<void> {
  if (!isShown(invoiceId)) return;
  if (hasDesktopOperation('silentPrint') && (await printViaRoute('invoice', await readPage(invoiceId)))) return;
  await printInWindow(invoiceId);
}

export async function downloadInvoicePDF(invoiceId: number): Promise<void> {
  if (!isShown(invoiceId)) return;
  const printed = printInWindow(invoiceId, () =>
    showNotice('Use your browser\'s print dialog and select "Save as PDF" as the destination'),
  );
  await printed;
}

async function printInWindow(invoiceId: number, tellHow?: () => unknown): Promise<void> {
  const paper = openPaper();
  if (!paper) return;
  const page = readPage(invoiceId);
  // The dialog holds this page up as well.
  page.then(tellHow, () => {});
  await printPage(paper, page);
}

async function readPage(invoiceId: number): Promise<string> {
  return (await requestFile('GET', `/api/invoices/${invoiceId}/print`)).text();
}

function isShown(invoiceId: number): boolean {
  const { currentInvoiceDetail: shown } = window as { currentInvoiceDetail?: { id: number } | null };
  if (shown?.id === Number(invoiceId)) return true;
  showNotice('Please open the invoice first', 'error');
  return false;
}
