// The lines of a document, over as many pages as they need, with the sum that is carried from page to page.
import { flowRows, heightOfLines, type PdfPaper, type PdfRow } from '../../../frame/server/pdf.ts';
import type { DocumentPaper } from '../../common/paper/document-paper.ts';
import type { PaperRow } from '../../common/paper/paper-rows.ts';
import { type BarColumn, drawBand, drawTableHeaderBar, pageTop, rowsBottom, textLeft, textRight } from './sheet.ts';

const smallestRow = 20;
const bandAbove = 5;
/** Fewer lines of a text are not worth splitting it for. */
const fewestLines = 3;

/**
 * Measured once from all rows before any is drawn, so that every page has the same edges and
 * sizes.
 */
interface Columns {
  bar: BarColumn[];
  textWidth: number;
  quantityRight: number;
  quantitySize: number;
  priceRight: number;
  priceSize: number;
  amountSize: number;
}

/** Answers where the last line ends. `totalsHeight` is what has to stand on the same page with it. */
export function drawLines(pdf: PdfPaper, paper: DocumentPaper, y: number, totalsHeight: number): number {
  const columns = measureColumns(pdf, paper);
  // Shared by all rows and `turnPage`. It grows when a row's figures are drawn, not when the row
  // is built, so at a page turn it holds the sum of what stands on the pages so far.
  let carried = 0;
  const rows = paper.rows.map((row, index) =>
    tableRow(pdf, paper, columns, row, index % 2 === 0, () => (carried += row.cents)),
  );
  // A row's band starts 5 points above its y, so a band that ends at `rowsBottom` belongs to a row
  // whose y + height lies 5 points lower; `bottom` is moved by as much. The 30 taken from the
  // totals is the distance between `rowsBottom` and `textBottom`.
  return flowRows(rows, {
    y: drawTableHeaderBar(pdf, paper.style, y, columns.bar),
    top: pageTop + 50,
    bottom: rowsBottom(pdf) + bandAbove,
    // Totals may stand lower than rows, which leave room for the carried sum.
    lastNeeds: Math.max(totalsHeight - 30, 0),
    turnPage(below) {
      // Has to come before `addPage`, as it belongs to the page that ends. No row is drawn between
      // the two sums, so both show the same amount.
      drawCarried(pdf, paper, 'Carried forward', carried, below);
      pdf.addPage();
      // The header bar is drawn first, as its answer is the y of the sum. Bar and sum take 30 and
      // 20 points, the 50 that `top` leaves free.
      drawCarried(pdf, paper, 'Brought forward', carried, drawTableHeaderBar(pdf, paper.style, pageTop, columns.bar));
    },
  });
}

/** Figures end at one edge. Those of a column that are too wide for it are all written smaller. */
function measureColumns(pdf: PdfPaper, { rows, showsPrice, showsQuantity }: DocumentPaper): Columns {
  const right = textRight(pdf);
  const [quantityLeft, priceRight] = [right - 230, right - 100];
  // Empty figures are left out, so rows without one have no part in the measuring.
  const figures = (pick: (row: PaperRow) => string) => rows.map(pick).filter(Boolean);
  const quantitySize = pdf.sizeToFit(
    figures((row) => row.quantity),
    56,
  );
  // The 0 keeps the result finite when no row has a quantity.
  const widest = Math.max(
    0,
    ...figures((row) => row.quantity).map((text) => pdf.widthOf(text, { size: quantitySize })),
  );
  const shift = showsPrice ? 0 : 80;
  // What hidden columns leave goes to the description. On a page 612 points wide it has 250 with
  // both columns, 330 without the price, 310 without the quantity and 380 without either.
  const freed = showsQuantity ? shift : showsPrice ? 60 : 130;
  // Quantities end at one edge, yet their block is centred below its heading: if the widest takes
  // 30 points, the edge lies 15 right of the heading's middle.
  return {
    bar: [
      { label: 'Description', x: textLeft, width: 250 },
      ...(showsQuantity ? [{ label: 'Qty', x: quantityLeft + shift, width: 50, align: 'center' as const }] : []),
      ...(showsPrice ? [{ label: 'Price', x: priceRight - 70, width: 70, align: 'right' as const }] : []),
      { label: 'Amount', x: right - 90, width: 90, align: 'right' },
    ],
    textWidth: right - 240 - textLeft + freed,
    quantityRight: quantityLeft + shift + 25 + widest / 2,
    quantitySize,
    priceRight,
    priceSize: pdf.sizeToFit(
      figures((row) => row.price),
      74,
    ),
    amountSize: pdf.sizeToFit(
      figures((row) => row.amount),
      92,
      { bold: true },
    ),
  };
}

function tableRow(
  pdf: PdfPaper,
  paper: DocumentPaper,
  columns: Columns,
  row: PaperRow,
  hasBand: boolean,
  count: () => void,
): PdfRow {
  const look = {
    bold: row.type === 'subtotal' || row.type === 'group_header',
    italic: row.type === 'discount_percent' || row.type === 'other_charge_percent',
    color: row.type === 'info' ? paper.style.mutedColor : paper.style.textColor,
  };
  const right = textRight(pdf);
  const endsRight = row.type === 'subtotal' || look.italic;
  const indent = row.isComponent ? 12 : 0;
  // Only items keep to the description column. Other rows run across the table, less 100 points
  // where the text ends right and an amount follows it.
  const width = row.type === 'item' ? columns.textWidth - indent : right - textLeft - (endsRight ? 100 : 0);
  const drawFigures = (y: number) => {
    const figure = (text: string, x: number, size: number) =>
      pdf.line(text, x, y + 0.718 * (10 - size), { ...look, size, align: 'right' });
    if (paper.showsQuantity) figure(row.quantity, columns.quantityRight, columns.quantitySize);
    if (paper.showsPrice) figure(row.price, columns.priceRight, columns.priceSize);
    figure(row.amount, right, columns.amountSize);
    // Called with the figures, so a row counts once even if its text is split.
    count();
  };
  // Both halves of a split are parts again, so a very long text can be split on several pages.
  const part = (lines: string[], isFirst: boolean): PdfRow => {
    const height = Math.max(heightOfLines(lines.length) + 8, smallestRow);
    return {
      height,
      draw(y) {
        if (hasBand) drawBand(pdf, paper.style, y - bandAbove, height);
        if (endsRight) pdf.lines(lines, right - 100, y, { ...look, align: 'right' });
        else pdf.lines(lines, textLeft + indent, y, look);
        // The figures stand beside the first part only. The carried sum below it therefore
        // includes the whole amount already, though the text goes on.
        if (isFirst) drawFigures(y);
      },
      split(room) {
        const fitting = Math.floor((room - 8) / heightOfLines(1));
        // Null means that the row isn't split here: too few lines would fit, or all do. Of ten
        // lines with room for four, four stay and six go on; with room for two, none are split
        // off.
        if (fitting < fewestLines || fitting >= lines.length) return null;
        return [part(lines.slice(0, fitting), isFirst), part(lines.slice(fitting), false)];
      },
    };
  };
  // Wrapped with the row's own look, because bold text needs more width than it would have in
  // plain letters.
  return part(pdf.wrap(row.text, width, look), true);
}

function drawCarried(pdf: PdfPaper, { style, money }: DocumentPaper, label: string, cents: number, y: number): void {
  const look = { size: 9, color: style.mutedColor, align: 'right' } as const;
  pdf.line(label, textRight(pdf) - 100, y + 0.718, look);
  pdf.line(money(cents), textRight(pdf), y + 0.718, look);
}
