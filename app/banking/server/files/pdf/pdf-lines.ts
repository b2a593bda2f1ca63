// The texts of a PDF as lines, the way a reader sees them: in whatever order the file draws them, what stands side by side is
// one line, and columns stay apart.
import { readFile } from 'node:fs/promises';
import { getDocument, Util } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { badRequest } from '../../../../frame/server/refusal.ts';

export interface PdfLine {
  text: string;
  /** Its columns, as far as wide gaps part them. */
  cells: Cell[];
}

export interface Cell {
  text: string;
  left: number;
  right: number;
}

/** A piece of text on a page, measured from its upper left corner. */
export interface Fragment {
  text: string;
  left: number;
  right: number;
  baseline: number;
  size: number;
}

/** Far more than a year of a busy account has. */
const mostCharacters = 5_000_000;

export interface PdfText {
  lines: PdfLine[];
  /** The programs that made the file. */
  software: string;
}

export async function readPdfText(path: string): Promise<PdfText> {
  const task = getDocument({ data: new Uint8Array(await readFile(path)), verbosity: 0, useSystemFonts: false });
  try {
    const document = await task.promise;
    const lines: PdfLine[] = [];
    let length = 0;
    for (let number = 1; number <= document.numPages; number++) {
      const page = await document.getPage(number);
      for (const line of renderPageWithGaps(await readFragments(page))) {
        lines.push(line);
        length += line.text.length;
      }
      page.cleanup();
      if (length > mostCharacters) throw new Error('It is too long for a statement.');
    }
    if (lines.length === 0)
      throw new Error('It holds pictures instead of text. Download the statement from your bank as a PDF or CSV file.');
    const { info } = await document.getMetadata();
    const { Producer: producer, Creator: creator } = info as { Producer?: string; Creator?: string };
    return { lines, software: [producer, creator].filter(Boolean).join(', ') };
  } catch (error) {
    throw badRequest(`Could not read the PDF: ${reasonOf(error as Error)}`);
  } finally {
    await task.destroy();
  }
}

function reasonOf({ name, message }: Error): string {
  return name === 'PasswordException' ? 'It is protected by a password. Save it without one and try again.' : message;
}

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof getDocument>['promise']>['getPage']>>;

/** Texts that stand upright; those along the margin are the bank's own marks. */
async function readFragments(page: Page): Promise<Fragment[]> {
  const { transform: toPaper } = page.getViewport({ scale: 1 });
  const { items } = await page.getTextContent();
  return items.flatMap((item) => {
    if (!('str' in item) || !item.str.trim()) return [];
    const [across, upwards, , , left, baseline] = Util.transform(toPaper, item.transform) as [
      number,
      number,
      number,
      number,
      number,
      number,
    ];
    const size = Math.hypot(across, upwards) || item.height;
    return across <= 0 || Math.abs(upwards) > across
      ? []
      : [{ text: item.str, left, right: left + item.width, baseline, size }];
  });
}

/**
 * Fragments of one word touch, columns stand at least a blank apart, and a blank is wider than a quarter of the letters'
 * size: so a reference number never runs into the amount beside it.
 */
export function renderPageWithGaps(fragments: readonly Fragment[]): PdfLine[] {
  const lines: Fragment[][] = [];
  for (const fragment of fragments.toSorted((one, other) => one.baseline - other.baseline)) {
    const line = lines.at(-1);
    // Small print and figures in another font stand a trifle higher or lower.
    if (line && fragment.baseline - line[0]!.baseline <= Math.min(fragment.size, line[0]!.size) / 4)
      line.push(fragment);
    else lines.push([fragment]);
  }
  return lines.map((line) => joinFragments(line.sort((one, other) => one.left - other.left)));
}

function joinFragments(fragments: readonly Fragment[]): PdfLine {
  const cells: Cell[] = [];
  let last: Fragment | undefined;
  for (const fragment of fragments) {
    const { left, right } = fragment;
    const text = fragment.text.replace(/\s+/g, ' ');
    const gap = last ? left - last.right : 0;
    const cell = cells.at(-1);
    if (!last || !cell || gap > 1.5 * last.size) cells.push({ text, left, right });
    else {
      cell.text += gap >= Math.max(0.5, last.size / 4) ? ` ${text}` : text;
      cell.right = Math.max(cell.right, right);
    }
    last = fragment;
  }
  const trimmed = cells.map((cell) => ({ ...cell, text: cell.text.trim().replace(/ {2,}/g, ' ') }));
  return { text: trimmed.map((cell) => cell.text).join(' '), cells: trimmed };
}
