// What follows the totals of a document: its payment schedule, other ways to pay, terms, and where a customer signs.
import { heightOfLines, type PdfPaper } from '../../../frame/server/pdf.ts';
import type { PdfStyle } from '../../common/paper/branding.ts';
import type { Acceptance, DocumentPaper } from '../../common/paper/document-paper.ts';
import type { EndSection, ScheduleRow } from '../../common/paper/paper-cells.ts';
import type { WayToPay } from '../../common/paper/payment-block.ts';
import { drawBand, drawSectionBar, groundLeft, pageTop, roomFor, rowsBottom, textLeft, textRight } from './sheet.ts';

const scheduleRow = 18;
const signatureHeight = 95;

/** Answers where the last section ends. */
export function drawEnd(pdf: PdfPaper, paper: DocumentPaper, top: number): number {
  let y = top;
  // Matters to a text section only, which keeps 22 points from the totals but 10 from a section
  // before it.
  let isFirst = true;
  for (const section of paper.end) {
    y = drawSection(pdf, paper.style, section, y, isFirst);
    isFirst = false;
  }
  return paper.acceptance ? drawAcceptance(pdf, paper, paper.acceptance, y + 21.5) : y;
}

/**
 * The gap above a section is part of the y passed on, so it disappears when the section moves to a
 * new page and starts at `pageTop`.
 */
function drawSection(pdf: PdfPaper, cfg: PdfStyle, section: EndSection, y: number, isFirst: boolean): number {
  if (section.type === 'ways') return drawInvoicePaymentBlockPdf(pdf, cfg, y, section.ways);
  if (section.type === 'schedule') return drawSchedule(pdf, cfg, section.rows, y + 20);
  return drawSmallText(pdf, cfg, section.text, y + (isFirst ? 22 : 10));
}

function drawSchedule(pdf: PdfPaper, cfg: PdfStyle, rows: readonly ScheduleRow[], top: number): number {
  const right = textRight(pdf);
  let y = drawSectionBar(pdf, cfg, roomFor(pdf, top, 30 + scheduleRow), 'PAYMENT SCHEDULE');
  rows.forEach(({ label, amount, due, isPaid }, index) => {
    const labels = pdf.wrap(label, 230);
    const conditions = pdf.wrap(due, 95);
    // The longer of the two wrapped columns sets the height: a label of one line beside a
    // condition of three gives 18 points and the height of two more lines.
    const height = scheduleRow + heightOfLines(Math.max(labels.length, conditions.length) - 1);
    // The band starts 3 points above the text, so the row ends at y + height - 3. A row moves to
    // the next page whole, and the section bar is not repeated there.
    if (y + height - 3 > rowsBottom(pdf)) {
      pdf.addPage();
      y = pageTop;
    }
    if (index % 2 === 0) drawBand(pdf, cfg, y - 3, height);
    const color = isPaid ? '#999999' : cfg.textColor;
    pdf.lines(labels, textLeft, y, { color });
    // On a page 612 points wide `right` is 550, so an amount of up to 90 points lies between 290
    // and 380. The label, wrapped at 230 from 60, ends just where it begins; a wider amount is
    // written smaller.
    pdf.line(amount, right - 170, y, { color, align: 'right', size: pdf.sizeToFit([amount], 90) });
    pdf.lines(conditions, right - 160, y, { color });
    const state = isPaid ? { text: 'Paid', color: '#27ae60' } : { text: 'Pending', color: '#f39c12' };
    pdf.line(state.text, right - 30, y, { bold: true, color: state.color, align: 'center' });
    y += height;
  });
  return y;
}

/** The ways to pay that a company's payment block offers; answers the y below them. */
export function drawInvoicePaymentBlockPdf(
  pdf: PdfPaper,
  cfg: PdfStyle,
  startY: number,
  ways: readonly WayToPay[],
): number {
  let y = roomFor(pdf, startY + 30, 30);
  pdf.fill(groundLeft, y, pdf.width - 102, 3, cfg.accentColor);
  pdf.line('Other Ways to Pay', groundLeft, y + 10, { size: 11, bold: true, color: cfg.brandColor });
  y += 26;
  ways.forEach(({ title, lines }, index) => {
    // Asks for two lines at once, for the title and the first line under it. The lines below ask
    // one by one, so a long way to pay may go on at the next page.
    y = roomFor(pdf, y, 2 * heightOfLines(1));
    pdf.line(title, groundLeft, y, { bold: true, color: cfg.brandColor });
    y += heightOfLines(1) + 2;
    for (const { label, text } of lines) {
      // Without a label the text is taken alone, so that it doesn't begin with a space.
      for (const line of pdf.wrap(label ? `${label} ${text}` : text, textRight(pdf) - textLeft)) {
        y = roomFor(pdf, y, heightOfLines(1));
        pdf.line(line, textLeft, y, { color: cfg.textColor });
        y += heightOfLines(1);
      }
      y += 1;
    }
    // The gap stands only between ways, so the answered y has no extra space after the last.
    if (index < ways.length - 1) y += 4;
  });
  return y;
}

function drawSmallText(pdf: PdfPaper, cfg: PdfStyle, text: string, top: number): number {
  let y = top;
  // Size 8 is given to the wrapping, the height and the drawing alike; if one differed, lines
  // would run too wide or overlap.
  for (const line of pdf.wrap(text, textRight(pdf) - textLeft, { size: 8 })) {
    y = roomFor(pdf, y, heightOfLines(1, 8));
    pdf.line(line, textLeft, y, { size: 8, color: cfg.mutedColor });
    y += heightOfLines(1, 8);
  }
  return y;
}

/** Three lines to write on, with what the customer has signed already. They stay together. */
function drawAcceptance(pdf: PdfPaper, { style }: DocumentPaper, acceptance: Acceptance, top: number): number {
  // The room is asked for once, for the whole block. It ends at y + 65.4 + 14 = y + 79.4, inside
  // the 95 points, so nothing below needs to check again.
  const y = roomFor(pdf, top, signatureHeight);
  pdf.line('Acceptance', textLeft, y, { bold: true, color: style.textColor });
  const sentence = 'I accept this estimate and its terms on behalf of the customer.';
  pdf.line(sentence, textLeft, y + 15, { size: 9, color: style.mutedColor });
  const line = y + 65.4;
  // Three columns with two gaps of 20 between them: on a page 612 points wide each has (490 - 40)
  // / 3 = 150, starting at 60, 230 and 400.
  const width = (textRight(pdf) - textLeft - 40) / 3;
  const { signature, name, date } = acceptance;
  if (signature && 'image' in signature) {
    // Takes what follows the first comma of a data URL. Without a comma `indexOf` gives -1, the
    // slice starts at 0 and the whole text is decoded.
    const bytes = Buffer.from(signature.image.slice(signature.image.indexOf(',') + 1), 'base64');
    pdf.image(bytes, textLeft, line - 36, [width, 34]);
  }
  // A signature that is an image, or none at all, leaves the first text empty; the image already
  // stands above that line.
  const texts = [signature && 'text' in signature ? signature.text : '', name, date];
  ['Signature', 'Name', 'Date'].forEach((label, index) => {
    const x = textLeft + index * (width + 20);
    const look = { italic: index === 0, color: style.textColor };
    pdf.fill(x, line, width, 0.5, style.mutedColor);
    // Measured with the same look as it is drawn, since italics may have another width. A long
    // name shrinks to its column instead of running into the next.
    pdf.line(texts[index]!, x, line - 13.4, { ...look, size: pdf.sizeToFit([texts[index]!], width, look) });
    pdf.line(label, x, line + 4, { size: 8, color: style.mutedColor });
  });
  return line + 14;
}
