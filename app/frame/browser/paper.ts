// Pages that the browser prints in a window of their own.
import { addressOf } from './downloads.ts';
import { showNotice } from './notice.ts';
import { remoteClient } from './requests/remote-client.ts';

/**
 * Opens the window that will be printed. Browsers allow that only at once after a click, so it comes before anything that
 * takes time. Null when it was refused, which the user has been told.
 */
export function openPaper(refusal = 'Popup blocked. Please allow popups for this site.'): Window | null {
  const paper = window.open('', '_blank');
  if (!paper) showNotice(refusal, 'error');
  // An empty window would look like an empty page while a long one is made.
  else paper.document.body.textContent = 'Preparing the page…';
  return paper;
}

/** Writes a complete page into the window and prints it. When there is no page, the window closes again. */
export async function printPage(paper: Window, page: string | Promise<string>): Promise<void> {
  await writePage(paper, page);
  paper.focus();
  paper.print();
}

/** Shows a file, such as a PDF, in the window. When there is none, the window closes again. */
export async function showFile(paper: Window, file: Promise<File>): Promise<void> {
  try {
    paper.location.href = addressOf(await file);
  } catch (error) {
    paper.close();
    throw error;
  }
}

/** The same, and closes the window once its print dialog is gone. For questions that follow from the print. */
export async function printToTheEnd(paper: Window, page: string): Promise<void> {
  await writePage(paper, page);
  await new Promise<void>((resolve) => {
    const settle = () => {
      clearInterval(watch);
      resolve();
    };
    // The user may close the window instead.
    const watch = setInterval(() => paper.closed && settle(), closedCheckMs);
    paper.addEventListener('afterprint', settle, { once: true });
    paper.focus();
    paper.print();
  });
  paper.close();
}

const closedCheckMs = 300;

/** A page from a client's installation would run its scripts as this page's own. */
const withoutScripts = `<!doctype html><head><meta http-equiv="Content-Security-Policy" content="script-src 'none'">`;

async function writePage(paper: Window, page: string | Promise<string>): Promise<void> {
  try {
    const content = await page;
    paper.document.open();
    if (remoteClient.isOn) paper.document.write(withoutScripts);
    paper.document.write(content);
    paper.document.close();
  } catch (error) {
    paper.close();
    throw error;
  }
  // A picture that can't be shown must not keep the rest from paper.
  await Promise.allSettled([...paper.document.images].map((image) => image.decode()));
}
