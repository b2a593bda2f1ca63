// Short documents of churches, preschools and others: Letter pages that are written from the top down, with one letterhead.
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import {
  flowRows,
  heightOfLines,
  type PdfOptions,
  PdfPaper,
  type PdfRow,
  type TextStyle,
} from '../../../frame/server/pdf.ts';
import { notFound } from '../../../frame/server/refusal.ts';

export interface Letterhead {
  name?: string | null;
  address?: string | null;
  city?: string | null;
  state?: string | null;
  postal_code?: string | null;
  zip?: string | null;
  phone?: string | null;
  ein?: string | null;
  tax_id?: string | null;
  statement_signer_name?: string | null;
  statement_signer_title?: string | null;
}

export interface PaperColumn {
  title: string;
  /** What is left goes to the columns without one. */
  width?: number;
  isAmount?: boolean;
}

const margin = 54;
const columnGap = 10;

/** A document that is written downwards. Texts wrap, and go on to the next page. */
export class OrgPaper {
  readonly paper: PdfPaper;
  readonly left = margin;
  readonly right: number;
  /** Where the next text goes. */
  y = margin;
  /** Of texts that say nothing else. */
  style: TextStyle = {};

  constructor(options: PdfOptions) {
    this.paper = new PdfPaper(options);
    this.right = this.paper.width - margin;
  }

  write(text: string, style: TextStyle = {}): void {
    const whole = { ...this.style, ...style };
    const height = heightOfLines(1, whole.size);
    const x = { left: this.left, right: this.right, center: this.paper.width / 2 }[whole.align ?? 'left'];
    for (const line of this.paper.wrap(text, this.right - this.left, whole)) {
      this.makeRoom(height);
      this.paper.line(line, x, this.y, whole);
      this.y += height;
    }
  }

  space(height = 12): void {
    this.y += height;
  }

  /** Begins the next page when so much doesn't fit on this one: for what has to stay together. */
  makeRoom(height: number): void {
    if (this.y + height > this.paper.height - margin) this.turnPage();
  }

  /** Line for signing, with words below it. */
  signature(...below: string[]): void {
    this.makeRoom(70);
    this.space(36);
    this.paper.fill(this.left, this.y, 220, 0.7, '#333333');
    this.space(6);
    for (const text of below) this.write(text, { size: 9 });
  }

  /** Later pages repeat the heads. The last row may be a total. */
  table(columns: readonly PaperColumn[], rows: readonly (readonly string[])[], hasTotal = false): void {
    const style = { size: 9 };
    const widths = this.widthsOf(columns);
    const drawHeads = () => {
      this.drawCells(
        columns,
        widths,
        columns.map(({ title }) => [title]),
        { ...style, bold: true },
      );
      this.paper.fill(this.left, this.y + 14, this.right - this.left, 0.7, '#d1d5db');
      this.y += 20;
    };
    this.makeRoom(50);
    drawHeads();
    const top = margin + 20;
    const flowing = rows.map((row, index): PdfRow => {
      const cells = row.map((text, column) => this.paper.wrap(text, widths[column]!, style));
      const bold = hasTotal && index === rows.length - 1;
      return {
        height: heightOfLines(Math.max(...cells.map((lines) => lines.length)), style.size) + 4,
        draw: (y) => {
          this.y = y;
          this.drawCells(columns, widths, cells, { ...style, bold });
        },
      };
    });
    const turnPage = () => {
      this.turnPage();
      drawHeads();
    };
    this.y = flowRows(flowing, { y: this.y, top, bottom: this.paper.height - margin, turnPage });
  }

  turnPage(): void {
    this.paper.addPage();
    this.y = margin;
  }

  private widthsOf(columns: readonly PaperColumn[]): number[] {
    const given = columns.reduce((sum, { width = 0 }) => sum + width, 0) + columnGap * (columns.length - 1);
    const open = columns.filter(({ width }) => width === undefined).length;
    return columns.map(({ width }) => width ?? (this.right - this.left - given) / open);
  }

  private drawCells(
    columns: readonly PaperColumn[],
    widths: readonly number[],
    cells: readonly (readonly string[])[],
    style: TextStyle,
  ): void {
    let x = this.left;
    for (const [index, lines] of cells.entries()) {
      const isAmount = columns[index]!.isAmount;
      const end = x + widths[index]!;
      this.paper.lines(lines, isAmount ? end : x, this.y, { ...style, align: isAmount ? 'right' : 'left' });
      x = end + columnGap;
    }
  }
}

/** Leaves the document in small letters, at the line below. */
export function drawOrgLetterhead(document: OrgPaper, org: Letterhead): void {
  document.write(org.name || 'Organization', { size: 15, bold: true });
  document.style = { size: 9 };
  const place = [org.city, org.state, org.postal_code || org.zip].filter(Boolean).join(', ');
  const ein = org.ein || org.tax_id;
  for (const line of [org.address, place, org.phone, ein && `EIN: ${ein}`]) if (line) document.write(String(line));
}

/** `build` draws everything in one go; what it throws is the answer's refusal. */
export async function pdfToBuffer(
  build: (document: OrgPaper) => void,
  title = 'Document',
  options: Omit<PdfOptions, 'title'> = {},
): Promise<Buffer> {
  const document = new OrgPaper({ title, ...options });
  build(document);
  return document.paper.finish();
}

export async function orgLetterhead(companyId: number, runner: Runner = database): Promise<Letterhead> {
  const { rows } = await runner.query<Letterhead>(
    `SELECT name, address, city, state, zip, phone, tax_id, statement_signer_name, statement_signer_title
     FROM companies WHERE id = $1`,
    [companyId],
  );
  if (!rows[0]) throw notFound('Company not found');
  return rows[0];
}

/** '$1,234.50', for summaries and papers. */
export const vMoney = (amount: number | string | null | undefined): string => formatMoney(toCents(amount) ?? 0);
