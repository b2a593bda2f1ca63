// Invoices and estimates as PDF, from the records that `loadInvoiceForPdf` and `loadEstimateForPdf` read.
import { PdfPaper } from '../../../frame/server/pdf.ts';
import { type DocumentPaper, estimatePaper, invoicePaper, receiptPaper } from '../../common/paper/document-paper.ts';
import type { EstimateRecord, InvoiceRecord } from '../../common/paper/document-record.ts';
import { drawEnd } from './end.ts';
import { drawHead } from './head.ts';
import { drawLines } from './lines.ts';
import { textLeft, textRight } from './sheet.ts';
import { drawTotals, totalsHeight } from './totals.ts';

/** Longer texts below the documents of a company stand once, behind the terms. */
const footLines = 2;

export function generateInvoicePdfBuffer(invoice: InvoiceRecord): Promise<Buffer> {
  return drawDocument(invoicePaper(invoice));
}

/** The receipt for what was paid on the invoice. */
export function generateReceiptPdfBuffer(invoice: InvoiceRecord): Promise<Buffer> {
  return drawDocument(receiptPaper(invoice));
}

export function generateEstimatePdfBuffer(estimate: EstimateRecord): Promise<Buffer> {
  return drawDocument(estimatePaper(estimate));
}

/**
 * Each step answers the y at which the next one starts: head, table, totals, then the end
 * sections. The order of the calls is therefore the order on the paper, and a step that breaks the
 * page hands on a y of the new page.
 */
function drawDocument(paper: DocumentPaper): Promise<Buffer> {
  const title = `${paper.kind} ${paper.number}`.trim();
  const pdf = new PdfPaper({ title, size: paper.size });
  // Wrapped before anything is drawn, because the number of lines decides the place: two lines
  // stay in the foot of each page, three become one more text section of the end. An empty footer
  // counts as zero lines and adds no section.
  const footer = paper.footer ? pdf.wrap(paper.footer, textRight(pdf) - textLeft, { size: 8 }) : [];
  const isFoot = footer.length <= footLines;
  const end = isFoot ? paper.end : [...paper.end, { type: 'text' as const, text: paper.footer }];
  const below = drawLines(pdf, paper, drawHead(pdf, paper), totalsHeight(paper));
  drawEnd(pdf, { ...paper, end }, drawTotals(pdf, paper, below));
  // Stands behind all drawing, since the text needs the final number of pages.
  pdf.onEachPage((page, pages) => {
    const look = { size: 8, color: paper.style.mutedColor };
    // The footer grows upwards: two lines start 50 + 19 = 69 points above the lower edge.
    if (isFoot) pdf.lines(footer, pdf.width / 2, pdf.height - 50 - 9.5 * footer.length, { ...look, align: 'center' });
    if (pages === 1) return;
    pdf.line(paper.firm, textLeft, pdf.height - 48, look);
    pdf.line(`${title} · Page ${page} of ${pages}`, textRight(pdf), pdf.height - 48, { ...look, align: 'right' });
  });
  return pdf.finish();
}
