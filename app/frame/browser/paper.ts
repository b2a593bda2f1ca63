// Pages that the browser prints in a window of their own.
import { showNotice } from './notice.ts';

/**
 * Opens the window that will be printed. Browsers allow that only at once after a click, so it comes before anything that
 * takes time. Null when it was refused, which the user has been told.
 */
export function openPaper(): Window | null {
  const paper = window.open('', '_blank');
  if (!paper) showNotice('Popup blocked. Please allow popups for this site.', 'error');
  return paper;
}

/** Writes a complete page into the window and prints it. When there is no page, the window closes again. */
export async function printPage(paper: Window, page: string | Promise<string>): Promise<void> {
  try {
    const content = await page;
    paper.document.open();
    paper.document.write(content);
    paper.document.close();
  } catch (error) {
    paper.close();
    throw error;
  }
  // A picture that can't be shown must not keep the rest from paper.
  await Promise.allSettled([...paper.document.images].map((image) => image.decode()));
  paper.focus();
  paper.print();
}
