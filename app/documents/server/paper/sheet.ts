// What the parts of a document's PDF have in common: the edges of its texts, bars and the way to a new page.
import type { PdfPaper } from '../../../frame/server/pdf.ts';
import { barLook, type PdfStyle } from '../../common/paper/branding.ts';

export interface BarColumn {
  label: string;
  x: number;
  width: number;
  align?: 'left' | 'right' | 'center';
}

/** Where texts begin; grounds begin a little further out. */
export const textLeft = 60;
export const groundLeft = 50;
/** Where later pages begin. */
export const pageTop = 50;

const barHeight = 25;
/** From the top of a bar to the first row below it. */
const barStep = 30;

export function textRight(pdf: PdfPaper): number {
  return pdf.width - 62;
}

/** No row of a table reaches below. */
export function rowsBottom(pdf: PdfPaper): number {
  return pdf.height - 92;
}

/** No text that follows the table reaches below. */
export function textBottom(pdf: PdfPaper): number {
  return pdf.height - 62;
}

/** `y`, or the top of a new page when that much doesn't fit any more. */
export function roomFor(pdf: PdfPaper, y: number, height: number): number {
  if (y + height <= textBottom(pdf)) return y;
  pdf.addPage();
  return pageTop;
}

/** The ground of every other row, up to where bars end. */
export function drawBand(pdf: PdfPaper, cfg: PdfStyle, y: number, height: number): void {
  pdf.fill(groundLeft, y, pdf.width - 102, height, cfg.lightBg);
}

/** The head of a table; answers where its first row starts. */
export function drawTableHeaderBar(pdf: PdfPaper, cfg: PdfStyle, y: number, columns: readonly BarColumn[]): number {
  const { color } = drawBar(pdf, cfg, y, 'table');
  for (const { label, x, width, align = 'left' } of columns) {
    const at = align === 'left' ? x : align === 'right' ? x + width : x + width / 2;
    pdf.line(label, at, y + 8, { bold: true, color, align });
  }
  return y + barStep;
}

/** The heading of a section; answers where the section starts. */
export function drawSectionBar(pdf: PdfPaper, cfg: PdfStyle, y: number, label: string): number {
  const { color } = drawBar(pdf, cfg, y, 'section');
  pdf.line(label, textLeft, y + 7, { size: 11, bold: true, color });
  return y + barStep;
}

function drawBar(pdf: PdfPaper, cfg: PdfStyle, y: number, bar: 'table' | 'section') {
  const look = barLook(cfg, bar);
  const width = pdf.width - 2 * groundLeft;
  pdf.fill(groundLeft, y, width, barHeight, look.ground);
  if (look.rule) pdf.fill(groundLeft, y + barHeight - 2, width, 2, look.rule);
  return look;
}
