// The tax package as one PDF: a title page with the contents, then the reports.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { type PaperSize, PdfPaper } from '../../../frame/server/pdf.ts';
import { describeTable, type ReportTable } from '../../../reports/common/report-table.ts';
import { drawReportTable } from '../../../reports/server/paper/report-pdf.ts';

/**
 * Left and right margin of the title page, the contents and the footers. Widths to fill are
 * therefore the page width less twice this.
 */
const edge = 51;
const [textColor, mutedColor, ruleColor] = ['#333333', '#666666', '#d1d5db'];

export interface PackagePaper {
  company: string;
  ein: string;
  taxYear: number;
  /** Of whoever made the program. */
  brand: string;
  today: string;
  size: PaperSize;
}

/**
 * The contents stand on page 1 but name pages that are known only once the reports are drawn. So
 * the title comes first and leaves its lower end in top, the reports follow, and the contents are
 * filled in last. Reports of 1, 3 and 2 pages begin on pages 2, 3 and 6.
 */
export function writePackagePdf(paper: PackagePaper, tables: readonly ReportTable[]): Promise<Buffer> {
  const { company, taxYear, brand, today, size } = paper;
  const pdf = new PdfPaper({ title: `${taxYear} Tax Package – ${company}`, size });
  const top = drawTitle(pdf, paper);
  const firstPages = tables.map((table) => {
    pdf.addPage();
    // Must be read before the table is drawn, because a long table adds pages of its own.
    const page = pdf.pageCount;
    drawReportTable(pdf, table);
    return page;
  });
  pdf.onEachPage((page, pages) => {
    if (page === 1) drawContents(pdf, top, tables, firstPages);
    const style = { size: 8, color: mutedColor };
    const made = `Generated ${formatDateOnPaper(today)} — Powered by ${brand}`;
    // What the right-hand text leaves for the left one, with a gap of 12. On a page 612 wide, a
    // right-hand text of 200 leaves 612 - 102 - 200 - 12 = 298, and a long company name is set
    // smaller to fit.
    const room = pdf.width - 2 * edge - pdf.widthOf(made, style) - 12;
    const named = `${company} — ${taxYear} Tax Package — Page ${page} of ${pages}`;
    pdf.line(named, edge, pdf.height - 44, { ...style, size: pdf.sizeToFit([named], room, style) });
    pdf.line(made, pdf.width - edge, pdf.height - 44, { ...style, align: 'right' });
  });
  return pdf.finish();
}

/**
 * Returns the height at which the contents begin. It isn't fixed, since a long company name wraps
 * and pushes down what follows.
 */
function drawTitle(pdf: PdfPaper, { company, ein, taxYear }: PackagePaper): number {
  const width = pdf.width - 2 * edge;
  const title = { size: 20, bold: true, color: textColor };
  const name = { size: 12, color: textColor };
  pdf.line(`${taxYear} Tax Package`, edge, 150, title);
  const below = pdf.lines(pdf.wrap(company, width, name), edge, 182, { ...name, pitch: 16 });
  const facts = [...(ein ? [`EIN ${ein}`] : []), `January 1 to December 31, ${taxYear}`];
  return pdf.lines(facts, edge, below + 4, { size: 10, color: mutedColor, pitch: 15 }) + 30;
}

function drawContents(pdf: PdfPaper, top: number, tables: readonly ReportTable[], pages: readonly number[]): void {
  // Titles and page numbers are paired by index, so both lists must be in the same order. With top
  // at 250, the third row stands at 298 and its rule at 313.
  tables.forEach((table, index) => {
    const y = top + index * 24;
    pdf.line(table.title, edge, y, { size: 10, color: textColor });
    pdf.line(describeTable(table), edge + 170, y, { size: 9, color: mutedColor });
    pdf.line(String(pages[index]), pdf.width - edge, y, { size: 10, color: textColor, align: 'right' });
    pdf.fill(edge, y + 15, pdf.width - 2 * edge, 0.5, ruleColor);
  });
}
