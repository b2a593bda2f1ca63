// Any report's table as a PDF: the rows that are on screen, under heads that every page repeats.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import {
  flowRows,
  heightOfLines,
  type PaperSize,
  PdfPaper,
  type PdfRow,
  type TextStyle,
} from '../../../frame/server/pdf.ts';
import {
  describeTable,
  isEmptyTable,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  writeLabel,
  writeValue,
} from '../../common/report-table.ts';

/**
 * Left and right margin of all texts, in points.
 */
const edge = 51;
/**
 * Grounds and rules begin 8.5 points further out than the texts, so that a name on a band doesn't
 * touch the band's end.
 */
const groundEdge = 42.5;
const [textColor, mutedColor, groundColor, ruleColor, brandColor] = [
  '#333333',
  '#666666',
  '#f3f4f6',
  '#999999',
  '#2563eb',
];
/**
 * Kept free before the labels of accounts and lines once a row other than a section has a number.
 */
const numberWidth = 34;
/**
 * Part of a column's width while room is shared, and taken off again when the column is placed.
 */
const columnGap = 9;
/** Columns of texts take what their texts need, as long as the others have room. */
const widestText = 230;
/** Longer words may break. */
const widestWord = 90;
/** Enough to know how wide the texts of a long report are. */
const measuredRows = 400;

/** Statements are read at arm's length; tables with many columns and long ledgers are set smaller. */
const settings = {
  statement: { size: 10, pitch: 14.2, band: 20, amount: 80, change: 54, count: 54 },
  ledger: { size: 8.5, pitch: 13, band: 15.6, amount: 62, change: 44, count: 48 },
  wide: { size: 7.5, pitch: 11.5, band: 14, amount: 43, change: 38, count: 40 },
};

/**
 * The settings have the same keys, so one of them gives the type for all. A new measure has to be
 * added to each.
 */
type Setting = (typeof settings)['statement'];

interface Cell {
  text: string;
  /** Where texts start and figures end. */
  x: number;
  /**
   * Reaches to the right of x for texts, to the left of x for figures.
   */
  width: number;
  isFigure: boolean;
  isMuted: boolean;
}

/**
 * Worked out once for a table and then used by heads, rows, bands and rules, which is what keeps
 * them in line on each page. The columns stand in the order of table.columns and are found by the
 * same index.
 */
interface Layout {
  pdf: PdfPaper;
  table: ReportTable;
  setting: Setting;
  hasNumbers: boolean;
  /**
   * Counted from the edge, without the gap that follows.
   */
  labelWidth: number;
  columns: { x: number; width: number; isFigure: boolean }[];
}

/**
 * Draws the table first and the feet afterwards, because "Page 1 of 3" needs the final number of
 * pages.
 */
export function writeReportPdf(table: ReportTable, today: string, size: PaperSize): Promise<Buffer> {
  const { columns, title, company } = table;
  const figures = columns.filter(isFigure).length;
  // With a column of texts, all columns count and the eighth turns the paper; with figures alone,
  // the sixth does.
  const landscape = figures < columns.length ? columns.length > 7 : figures > 5;
  const pdf = new PdfPaper({ title: `${title} – ${company}`, size, landscape });
  drawReportTable(pdf, table);
  pdf.onEachPage((page, pages) => {
    const style = { size: 8, color: mutedColor };
    pdf.line(`${company} · ${title}`, edge, pdf.height - 44, style);
    const printed = `Printed ${formatDateOnPaper(today)} · Page ${page} of ${pages}`;
    pdf.line(printed, pdf.width - edge, pdf.height - 44, { ...style, align: 'right' });
  });
  return pdf.finish();
}

/** Draws the report from the top of a new page on, over as many as it needs, and leaves their feet free. */
export function drawReportTable(pdf: PdfPaper, table: ReportTable): void {
  const { columns, rows, title, company } = table;
  const figures = columns.filter(isFigure).length;
  const isList = figures < columns.length;
  // The number of figures decides first: nine or more are set wide even in a list. Below that, a
  // column of texts or a fifth figure is enough for the ledger's setting.
  const setting = figures > 8 ? settings.wide : isList || figures > 4 ? settings.ledger : settings.statement;
  const layout = layOut(pdf, table, setting);
  pdf.line(company, edge, 42, { size: 10, color: mutedColor });
  pdf.line(title, edge, 57, { size: 18, bold: true, color: textColor });
  const heading = pdf.wrap(describeTable(table), pdf.width - 2 * edge, { size: 10 });
  const headTop = drawFigures(
    pdf,
    table,
    pdf.lines(heading, edge, 83, { size: 10, color: mutedColor, pitch: 13 }) + 10,
  );
  // Without rows no head is drawn either. What the table says about being empty already stands
  // above.
  if (rows.length === 0) return;

  // The section that is open at the point drawing has reached. It is set while rows are drawn, not
  // while they are measured, so that turnPage names the section in which the page really breaks.
  let section: ReportRow | null = null;
  const begins = (row: ReportRow) => {
    if (row.kind === 'section') section = row;
    else if (row.kind === 'total' || row.kind === 'grand') section = null;
  };
  const hasSections = rows.some((row) => row.kind === 'section');
  // Where a repeated band stands, below the head. Rows begin lower if the table has sections: for
  // a statement at 42 + 20.2 + 20 + 8 = 90.2. That room is kept even when no section is open at
  // the break.
  const continuedTop = 42 + headHeight(layout);
  flowRows(keepTogether(rows, layout, begins), {
    y: drawHead(layout, headTop),
    top: continuedTop + (hasSections ? setting.band + 8 : 0),
    bottom: pdf.height - 62,
    // The band is repeated without its values: an opening balance belongs to the start of the
    // account, and the name gets the whole width.
    turnPage() {
      pdf.addPage();
      drawHead(layout, 42);
      if (section) drawBand(layout, { ...section, label: `${section.label}, continued`, values: [] }, continuedTop);
    },
  });
}

/** What stands above the rows. Answers where they begin. */
function drawFigures(pdf: PdfPaper, table: ReportTable, y: number): number {
  // Figures stand side by side, 130 points apart, each with its title above. Without them y stays
  // as it is, so that the table moves up.
  const { figures = [], emptyText } = table;
  figures.forEach(({ title, text }, index) => {
    const x = edge + index * 130;
    pdf.line(title, x, y, { size: 8, color: mutedColor });
    pdf.line(text, x, y + 12, { size: 12, bold: true, color: textColor });
  });
  const below = figures.length > 0 ? y + 38 : y;
  if (!emptyText || !isEmptyTable(table)) return below;
  pdf.line(emptyText, edge, below, { size: 10, color: textColor });
  return below + 24;
}

/**
 * Decides the alignment and how room is shared: figures keep their width and shrink their type,
 * while texts wrap.
 */
const isFigure = ({ type }: ReportColumn): boolean => type === 'amount' || type === 'change' || type === 'count';

/** Figures end at the right edge of the paper; texts share what these leave. */
function layOut(pdf: PdfPaper, table: ReportTable, setting: Setting): Layout {
  const { columns, rows, labelTitle } = table;
  // Sections don't count, since their names run across the whole band. Rows after the sample may
  // hold wider texts; these wrap, and wider figures are set smaller.
  const sample = rows.filter((row) => row.kind !== 'section').slice(0, measuredRows);
  // Whole points, or the widest text would break where its width was rounded on the way.
  const widest = (texts: Iterable<string>) =>
    Math.ceil(Math.max(...Array.from(texts, (text) => pdf.widthOf(text, { size: setting.size })))) + columnGap;
  // With a longest text of 300 points and a longest word of 60, both get the gap of 9: natural is
  // cut from 309 to 230, least is 69. What stands beside the text, such as the account's number,
  // is added after the cut.
  const needsOf = (texts: readonly string[], more: number): TextNeeds => {
    const words = new Set(texts.flatMap((text) => text.split(' ')));
    return { natural: Math.min(widest(texts), widestText) + more, least: Math.min(widest(words), widestWord) + more };
  };
  const hasNumbers = rows.some((row) => row.number && row.kind !== 'section');
  const labels = [labelTitle, ...sample.filter((row) => row.kind !== 'grand').map(writeLabel)];
  const textsOf = (index: number) => {
    const column = columns[index]!;
    return [column.title, ...sample.map((row) => writeValue(row.values[index] ?? null, column, row.kind))];
  };
  // A figure's column is never narrower than its setting asks, so short amounts don't crowd
  // together. Columns of texts count 0 here and get their width from the room that remains.
  const figureWidths = columns.map((column, index) =>
    isFigure(column) ? Math.max(widest(textsOf(index)), setting[column.type as 'amount' | 'change' | 'count']) : 0,
  );
  // A text beside a figure on its left needs a gap of its own.
  const gapBefore = (index: number) => (index > 0 && isFigure(columns[index - 1]!) ? columnGap : 0);
  // Holds indexes into columns. Its own order is that of textWidths, through which the widths find
  // their way back below.
  const textColumns = [...columns.keys()].filter((index) => !isFigure(columns[index]!));
  const room = pdf.width - 2 * edge - figureWidths.reduce((sum, width) => sum + width, 0);
  const [labelNeeds, ...textWidths] = shareRoom(
    [
      needsOf(labels, hasNumbers ? numberWidth : 0),
      ...textColumns.map((index) => needsOf(textsOf(index), gapBefore(index))),
    ],
    room,
  );
  const spare = Math.max(0, room - textWidths.reduce((sum, width) => sum + width, labelNeeds!));
  // What is left goes to the last text before the figures, so that texts stay beside each other, and figures too.
  const firstFigure = columns.findIndex(isFigure);
  // -1 means that no column of texts comes before the figures, as in a statement; then the label
  // takes what is left.
  const lastText = (firstFigure === -1 ? columns.length : firstFigure) - 1;
  const labelWidth = labelNeeds! + (lastText === -1 ? spare : 0);
  // Moves along the right ends of the columns. A figure is anchored there, a text at its left end
  // behind the gap. Since the spare room is given away too, the last column ends at the right
  // margin.
  let left = edge + labelWidth;
  const placed = columns.map((column, index) => {
    const figure = isFigure(column);
    const needed = figure ? figureWidths[index]! : textWidths[textColumns.indexOf(index)]!;
    const width = needed + (index === lastText ? spare : 0);
    const gap = figure ? 0 : gapBefore(index);
    left += width;
    return { x: figure ? left : left - width + gap, width: width - gap - columnGap, isFigure: figure };
  });
  return { pdf, table, setting, hasNumbers, labelWidth: labelWidth - columnGap, columns: placed };
}

interface TextNeeds {
  /** On one line. */
  natural: number;
  /** With every word whole, so that no date breaks. */
  least: number;
}

/** Where there is too little, texts of several words give way first. */
function shareRoom(needs: readonly TextNeeds[], room: number): number[] {
  // Take needs of 200 and 70 with a least of 60 each. A room of 195 leaves 75 of the loose 150, so
  // each gets half of its wish: 130 and 65. A room of 96 is less than the least 120, so both
  // shrink to 48. With 300 both get all they want, and 30 stay spare.
  const least = needs.reduce((sum, each) => sum + each.least, 0);
  const loose = needs.reduce((sum, each) => sum + each.natural, 0) - least;
  const share = loose > 0 ? Math.min(1, Math.max(0, (room - least) / loose)) : 0;
  const squeeze = Math.min(1, room / least);
  return needs.map((each) => squeeze * (each.least + share * (each.natural - each.least)));
}

/**
 * Must match what drawHead adds to y, because the place of the repeated band is worked out from it
 * before that head is drawn.
 */
const headHeight = ({ setting }: Layout): number => setting.pitch + 6;

/**
 * Answers where the rows begin. A title too wide for its column is set smaller, so the head keeps
 * the height of one line.
 */
function drawHead({ pdf, table, setting, columns }: Layout, y: number): number {
  const style = { size: setting.size - 1, color: mutedColor };
  pdf.line(table.labelTitle, edge, y, style);
  table.columns.forEach(({ title }, index) => {
    const { x, width, isFigure: figure } = columns[index]!;
    const size = pdf.sizeToFit([title], width, style);
    pdf.line(title, x, y, { ...style, size, align: figure ? 'right' : 'left' });
  });
  pdf.fill(groundEdge, y + setting.pitch - 2, pdf.width - 2 * groundEdge, 0.5, ruleColor);
  return y + setting.pitch + 6;
}

/** The name of a section never stands alone at the end of a page. */
function keepTogether(rows: readonly ReportRow[], layout: Layout, begins: (row: ReportRow) => void): PdfRow[] {
  // Rows are measured here, before any is drawn. Calling begins first in draw lets the open
  // section follow the pages.
  const drawn = rows.map((row): PdfRow => {
    const { height, draw } = rowOf(layout, row);
    return {
      height,
      draw(y) {
        begins(row);
        draw(y);
      },
    };
  });
  return drawn.flatMap((row, index): PdfRow[] => {
    if (rows[index - 1]?.kind === 'section') return [];
    const next = rows[index]!.kind === 'section' ? drawn[index + 1] : undefined;
    if (!next) return [row];
    return [
      {
        height: row.height + next.height,
        // Both heights are given as one, which leaves no place for a page break between the name
        // and the row below it.
        draw(y) {
          row.draw(y);
          next.draw(y + row.height);
        },
      },
    ];
  });
}

/**
 * Texts are wrapped once, and both the height and the later drawing use these lines, so a row
 * can't outgrow the height it announced.
 */
function rowOf(layout: Layout, row: ReportRow): PdfRow {
  const { pdf, setting } = layout;
  // The 13 are 6 points above the band and 7 below it.
  if (row.kind === 'section') return { height: setting.band + 13, draw: (y) => drawBand(layout, row, y + 6) };
  const isSum = row.kind === 'total' || row.kind === 'grand';
  const style: TextStyle = {
    size: row.kind === 'grand' ? setting.size + 1.5 : setting.size,
    bold: isSum,
    color: textColor,
  };
  const cells = cellsOf(layout, row).map((cell) => ({
    ...cell,
    lines: cell.isFigure ? [cell.text] : pdf.wrap(cell.text, cell.width, style),
  }));
  // Starts from 1, so a row whose cells are all empty still takes the height of a line.
  const mostLines = cells.reduce((most, cell) => Math.max(most, cell.lines.length), 1);
  const above = isSum ? 6 : 0;
  const below = isSum ? 5 : 0;
  return {
    height: setting.pitch + heightOfLines(mostLines - 1, setting.size) + above + below,
    draw(y) {
      if (row.kind === 'grand') pdf.fill(groundEdge, y, pdf.width - 2 * groundEdge, 1.5, brandColor);
      if (row.kind === 'total') drawSumRule(layout, row, y + 1);
      for (const { lines, x, width, isFigure: figure, isMuted } of cells) {
        const color = isMuted ? mutedColor : textColor;
        // Figures don't wrap, as a broken amount could be misread. They may use the gap on their
        // left up to 3 points and are set smaller beyond that.
        const size = figure ? pdf.sizeToFit(lines, width + columnGap - 3, style) : style.size;
        pdf.lines(lines, x, y + above, { ...style, size, color, align: figure ? 'right' : 'left' });
      }
    },
  };
}

function cellsOf({ hasNumbers, labelWidth, columns, table, setting }: Layout, row: ReportRow): Cell[] {
  const isListed = hasNumbers && (row.kind === 'account' || row.kind === 'line');
  // In a statement with numbers, an account at depth 1 starts 10 + 34 = 44 points from the edge,
  // while a total at depth 0 starts at the edge itself.
  const indent = row.depth * setting.size + (isListed ? numberWidth : 0);
  // The name of a sum may reach over texts that its row doesn't have.
  const firstFilled = row.values.findIndex((value) => value !== null && value !== '');
  const next = columns[firstFilled];
  // Goes up to the left end of the first filled column, less the gap. If the first column is
  // filled, or none is, the label keeps to its own width.
  const reach = next && firstFilled > 0 ? next.x - (next.isFigure ? next.width : 0) - columnGap - edge : labelWidth;
  const plain = { isFigure: false, isMuted: false };
  return [
    ...(isListed ? [{ ...plain, text: row.number ?? '', x: edge, width: numberWidth - 2, isMuted: true }] : []),
    { ...plain, text: writeLabel(row), x: edge + indent, width: Math.max(reach - indent, 40) },
    ...table.columns.map((column, index) => {
      const text = writeValue(row.values[index] ?? null, column, row.kind);
      return { text, ...columns[index]!, isMuted: column.type === 'change' };
    }),
  ].filter((cell) => cell.text !== '');
}

function drawSumRule({ pdf, columns }: Layout, row: ReportRow, y: number): void {
  // A null leaves its column without a rule, a zero doesn't. If figures end at 400 and 480 and the
  // first is 71 wide, the rule starts at 329 and is 151 long.
  const summed = columns.filter((column, index) => column.isFigure && (row.values[index] ?? null) !== null);
  const first = summed[0];
  if (first) pdf.fill(first.x - first.width, y, summed.at(-1)!.x - first.x + first.width, 0.5, ruleColor);
}

/** The name of a section on its ground; that of a ledger's account with what was on the account before. */
function drawBand({ pdf, setting, columns, table }: Layout, row: ReportRow, y: number): void {
  pdf.fill(groundEdge, y, pdf.width - 2 * groundEdge, setting.band, groundColor);
  // Takes the size as a parameter because name and values differ in size, and each is centred in
  // the band by its own.
  const top = (size: number) => y + (setting.band - size * 0.718) / 2;
  const size = setting.size + (setting === settings.statement ? 1 : 0.5);
  const name = row.number ? `${row.number} ${row.label}` : row.label;
  // A band is one line high, so a long name shrinks instead of wrapping. With values in the row,
  // 160 points on the right are kept for them.
  const room = pdf.width - 2 * edge - (row.values.length > 0 ? 160 : 0);
  const fitting = pdf.sizeToFit([name], room, { size, bold: true });
  pdf.line(name, edge, top(fitting), { size: fitting, bold: true, color: textColor });
  row.values.forEach((value, index) => {
    const column = table.columns[index];
    // Values without a column and null leave their place empty.
    if (!column || value === null) return;
    const { x, isFigure: figure } = columns[index]!;
    const color = typeof value === 'string' ? mutedColor : textColor;
    const style = { size: setting.size, color, align: figure ? ('right' as const) : ('left' as const) };
    pdf.line(writeValue(value, column, 'total'), x, top(setting.size), style);
  });
}
