// PDFs that the server makes, in a window of their own.
import { confirmDialog } from './dialogs.ts';
import { showNotice } from './notice.ts';
import { openPaper, showFile } from './paper.ts';
import { isAborted, RequestError, requestFile } from './request.ts';

/** Call it first thing in a click: browsers open no window later. */
export async function openPdf(url: string): Promise<void> {
  const paper = openPaper('Pop-up blocked — allow pop-ups to view the PDF');
  if (!paper) return;
  try {
    await showFile(paper, requestFile('GET', url));
  } catch (error) {
    if (isAborted(error)) return;
    const refusal = error instanceof RequestError && error.body?.error;
    showNotice(refusal || 'Failed to load PDF', 'error');
  }
}

/** Asks once a form is closed, and opens the PDF by the click that agrees. */
export async function offerPdf(url: string, message: string): Promise<void> {
  if (await confirmDialog({ title: 'Done', message, confirmText: 'Open the PDF', cancelText: 'Not now' }))
    await openPdf(url);
}
