// The head of a document's first page: whose it is and for whom on the left, what it is and what is due on the right.
import { heightOfLines, type PdfPaper } from '../../../frame/server/pdf.ts';
import { leadingColor, type PdfStyle } from '../../common/paper/branding.ts';
import type { DocumentPaper } from '../../common/paper/document-paper.ts';
import { windowLines } from '../../common/paper/envelope.ts';
import type { Labelled } from '../../common/paper/paper-cells.ts';
import { textLeft, textRight } from './sheet.ts';

const rightWidth = 150;
const leftWidth = 300;
const hairline = '#d1d5db';
const firmTop = 36;
const customerPitch = 13.7;
const pointsPerInch = 72;
/** What stands above can't be read through the window, wherever the letter has slipped to. */
const windowTop = 147;
const windowBottom = 226;

/** Answers where the table may start. */
export function drawHead(pdf: PdfPaper, paper: DocumentPaper): number {
  const right = drawTitle(pdf, paper);
  if (!paper.envelope) return Math.max(drawParties(pdf, paper), right) + 22;
  drawWindow(pdf, paper);
  // Only the right column can push the table down here. The address is fitted to its window
  // instead, so the table starts at the envelope's own limit: 3.5 inches would give 252 + 9.6 =
  // 261.6 points.
  return Math.max(paper.envelope.clear * pointsPerInch + 9.6, right + 22);
}

/** The logo's bytes as PDFs take them; null where there is none, it is hidden or of another type. */
export function getPdfLogoBuffer(cfg: PdfStyle): Buffer | null {
  // A missing type becomes an empty text, which doesn't match, so a logo without a type is not
  // drawn.
  const isDrawable = /^image\/(png|jpe?g)$/i.test(cfg.logoMime ?? '');
  if (!cfg.logoData || !cfg.showLogo || !isDrawable) return null;
  const bytes = Buffer.from(cfg.logoData, 'base64');
  // Data that decodes to no bytes counts as no logo, so callers have to check for null only.
  return bytes.length > 0 ? bytes : null;
}

function drawParties(pdf: PdfPaper, paper: DocumentPaper): number {
  const firmBottom = drawFirm(pdf, paper, textLeft);
  const { textColor: color } = paper.style;
  const name = pdf.wrap(paper.customer, leftWidth, { size: 11, bold: true });
  const lines = paper.customerLines.flatMap((line) => pdf.wrap(line, leftWidth, { size: 11 }));
  // The customer stands at 150 whatever the firm's length, until the firm's lines come too close:
  // if they end at 140, the customer moves to 166.
  const top = Math.max(150, firmBottom + 26);
  const below = pdf.lines(name, textLeft, top, { size: 11, bold: true, color, pitch: customerPitch });
  return pdf.lines(lines, textLeft, below, { size: 11, color, pitch: customerPitch });
}

/** Answers the bottom of its last line. */
function drawFirm(pdf: PdfPaper, { firm, firmLines, style }: DocumentPaper, x: number, bottom = 500): number {
  const name = pdf.wrap(firm, leftWidth, { size: 11, bold: true });
  const lines = firmLines.flatMap((line) => pdf.wrap(line, leftWidth, { size: 9 }));
  const below = pdf.lines(name, x, firmTop, { size: 11, bold: true, color: style.textColor, pitch: customerPitch });
  // Shrinks the firm's lines to the space above `bottom`, but never below half size. Eight lines
  // need 8 * 12.6 + 2 = 102.8 points; with 97.3 left the scale is about 0.95. They are wrapped at
  // full size before, so shrinking doesn't change their number.
  const scale = Math.min(1, Math.max(0.5, (bottom - below) / (lines.length * 12.6 + 2)));
  const end = pdf.lines(lines, x, below + 2, { size: 9 * scale, color: style.mutedColor, pitch: 12.6 * scale });
  return end - 6 * scale;
}

/** The address where the envelope's window shows it. */
function drawWindow(pdf: PdfPaper, paper: DocumentPaper): void {
  const { left, top, width, folds, foldMarks } = paper.envelope!;
  // The envelope is measured in inches, everything drawn in points.
  const [x, y, room] = [left, top, width].map((inches) => inches * pointsPerInch) as [number, number, number];
  drawFirm(pdf, paper, 72, windowTop);
  const name = pdf.wrap(paper.customer, room, { size: 11, bold: true });
  const lines = paper.customerLines.flatMap((line) => pdf.wrap(line, room, { size: 11 }));
  const count = name.length + lines.length;
  // Up to `windowLines` lines keep their full size. Beyond that they share 226 - 176.4 = 49.6
  // points: five lines would take 5 * 13.7 - 5 = 63.5, which makes a scale of about 0.78. Size and
  // pitch shrink together.
  const scale =
    count > windowLines ? Math.min(1, (windowBottom - 2.45 * pointsPerInch) / (count * customerPitch - 5)) : 1;
  const look = { size: 11 * scale, pitch: customerPitch * scale };
  // The inner call runs first: it draws the name and answers the y at which the other lines begin.
  pdf.lines(lines, x, pdf.lines(name, x, y, { ...look, bold: true }), look);
  for (const fold of foldMarks ? folds : []) pdf.fill(14, fold * pointsPerInch, 18, 0.5, '#666666');
}

/** Answers the bottom of what is due. */
function drawTitle(pdf: PdfPaper, paper: DocumentPaper): number {
  const { style, status } = paper;
  const x = textRight(pdf) - rightWidth;
  const right = textRight(pdf);
  const logo = getPdfLogoBuffer(style);
  const align = paper.logoPosition === 'left' ? undefined : paper.logoPosition;
  // The answer of `pdf.image` counts as well as the bytes: where it is false, the title stays at
  // the top as if there were no logo.
  const hasLogo = logo !== null && pdf.image(logo, x, 34, [rightWidth, 36], align);
  const size = style.style === 'bold' ? 26 : 20;
  const title = paper.kind.toUpperCase();
  const titleLook = { size, bold: style.style !== 'minimal' };
  const top = hasLogo ? 86 : firmTop;
  pdf.line(title, x, top, { ...titleLook, color: leadingColor(style) });
  let y = top + size + 4;
  const number = pdf.wrap(paper.number, rightWidth, { size: 12 });
  pdf.lines(number, x, y, { size: 12, color: style.textColor });
  if (status) {
    const look = { bold: true, align: 'right', color: status.isDone ? '#27ae60' : style.mutedColor } as const;
    // The status shares the title's line if both and a gap of 6 fit into 150 points, otherwise it
    // goes to the line of the number. Beside the title it is lowered in proportion to the
    // difference in size, 7.18 points for a title of 20.
    const fits = pdf.widthOf(title, titleLook) + pdf.widthOf(status.text, look) + 6 <= rightWidth;
    pdf.line(status.text, right, fits ? top + 0.718 * (size - 10) : y + 1.4, look);
  }
  // A number that wraps pushes the facts down by its further lines.
  y += 24 + heightOfLines(number.length - 1, 12);
  for (const fact of paper.facts) y = drawFact(pdf, style, fact, y);
  pdf.fill(x, y + 4, rightWidth, 0.75, hairline);
  y += 13;
  const labelWidth = pdf.widthOf(paper.result.label, { size: 9 });
  const result = { size: 16, bold: true };
  // The value gets what the label leaves, less a gap of 8: beside a label of 40 points it has 102,
  // and is written smaller than 16 if it needs more.
  const fitting = pdf.sizeToFit([paper.result.value], rightWidth - labelWidth - 8, result);
  pdf.line(paper.result.label, x, y + 0.718 * 7, { size: 9, color: style.mutedColor });
  pdf.line(paper.result.value, right, y + 0.718 * (16 - fitting), {
    size: fitting,
    bold: true,
    align: 'right',
    color: leadingColor(style),
  });
  return y + 22;
}

/** Answers where the next fact goes. */
function drawFact(pdf: PdfPaper, style: PdfStyle, { label, value, strong: bold }: Labelled, y: number): number {
  const right = textRight(pdf);
  const look = { bold, color: style.textColor, align: 'right' } as const;
  const labelWidth = pdf.widthOf(label, { size: 9 });
  // A value that doesn't fit beside its label goes below it, 13 points lower, wrapped over the
  // whole width. The next fact then follows its last line instead of standing 15 points further
  // down.
  const isLong = labelWidth + pdf.widthOf(value, look) + 8 > rightWidth;
  pdf.line(label, right - rightWidth, y + 0.718, { size: 9, color: style.mutedColor });
  if (!isLong) pdf.line(value, right, y, look);
  return isLong ? pdf.lines(pdf.wrap(value, rightWidth, look), right, y + 13, look) + 3 : y + 15;
}
