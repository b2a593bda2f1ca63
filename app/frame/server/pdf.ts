// Pages of paper, written as PDF: placed and wrapped texts, grounds and pictures, rows that flow over pages, and foots.
// All measures are points from the page's top left corner; a text's y is the top of its capitals.
import { fileURLToPath } from 'node:url';
import { inflateSync } from 'node:zlib';
import PDFDocument from 'pdfkit';
import { isWorker } from './internal/worker-flag.ts';
import { badRequest } from './refusal.ts';

export interface TextStyle {
  size?: number;
  bold?: boolean;
  italic?: boolean;
  color?: string;
  /** `x` is where the line starts (usual), ends or has its middle. */
  align?: 'left' | 'right' | 'center';
}

export interface PdfOptions {
  title: string;
  size?: PaperSize;
  landscape?: boolean;
}

export type PaperSize = 'letter' | 'a4';

/**
 * A row of a table. One that is taller than a page is split into what fits that height and the rest; null when too little
 * would fit.
 */
export interface PdfRow {
  height: number;
  draw(y: number): void;
  split?(height: number): [PdfRow, PdfRow] | null;
}

export interface RowFlow {
  /** Where the first row goes, and where rows begin on later pages. */
  y: number;
  top: number;
  /** No row reaches below. */
  bottom: number;
  /** Room that has to be left below the last row, for what must not stand without it. */
  lastNeeds?: number;
  /** Ends the page below its last row and begins the next one with its heads. */
  turnPage(y: number): void;
}

const usualSize = 10;
/** A line of Helvetica for each point of its size, and how high its capitals are. */
const lineHeight = 1.156;
const capitalHeight = 0.718;

/** What Helvetica has: ASCII, Latin-1 and a few more. */
const plainText = /^[\x20-\x7e\xa0-\xff€‚ƒ„…†‡ˆ‰Š‹ŒŽ‘’“”•–—˜™š›œžŸ]*$/;
/** Signs that neither font has, as they are written without them. */
const written: Record<string, string> = { '−': '–', '₹': 'Rs ', '\t': '    ' };
/** Left out where the font lacks them: a question mark would turn "See you there 🙂" into a question. */
const emoji = /[\p{Extended_Pictographic}\p{Emoji_Component}]/u;

/** Everybody's requests wait while a document is drawn, except in a worker. This is some hundred pages of text. */
const mostLetters = isWorker ? Number.POSITIVE_INFINITY : 1_000_000;
/** So many letters would have the room that a short line takes. */
const lettersOfLine = 40;
/** No line has room for more. */
const longestLine = 400;
const mostWidths = 10_000;

/** A small file can unfold to more than the memory holds. */
const mostPixels = 25_000_000;

interface Picture {
  width: number;
  height: number;
  /** Of a PNG, before it is drawn. */
  imgData?: Uint8Array;
  obj?: { end(): void } | null;
}

interface FontGlyphs {
  hasGlyphForCodePoint(codePoint: number): boolean;
}

export class PdfPaper {
  readonly width: number;
  readonly height: number;
  private readonly document: PDFKit.PDFDocument;
  private readonly finished: Promise<Buffer>;
  private letters = 0;
  /** Of texts at size 1: each is measured several times before it stands in its place. */
  private readonly widths = new Map<string, number>();
  private foot: ((page: number, pages: number) => void) | undefined;

  constructor({ title, size = 'letter', landscape = false }: PdfOptions) {
    this.document = new PDFDocument({
      size: size === 'a4' ? 'A4' : 'LETTER',
      layout: landscape ? 'landscape' : 'portrait',
      margin: 0, // or a text near the edge would open a page by itself
      bufferPages: true,
      info: { Title: title },
    });
    this.width = this.document.page.width;
    this.height = this.document.page.height;
    this.finished = collect(this.document);
  }

  /** Writes one line, whatever its length. */
  line(text: string, x: number, y: number, style: TextStyle = {}): void {
    const { size = usualSize, color = '#000000', align = 'left' } = style;
    const letters = this.chooseFont(text, style);
    const width = align === 'left' ? 0 : this.widthOf(text, style);
    const start = align === 'right' ? x - width : align === 'center' ? x - width / 2 : x;
    // Fonts sit on one line whatever their own measures are.
    const baseline = -capitalHeight * size;
    this.document.fillColor(color).text(letters, start, y, { lineBreak: false, baseline });
  }

  /** Writes lines below each other and answers where the next one would go. */
  lines(texts: readonly string[], x: number, y: number, style: TextStyle & { pitch?: number } = {}): number {
    const pitch = style.pitch ?? heightOfLines(1, style.size);
    texts.forEach((text, index) => {
      this.line(text, x, y + index * pitch, style);
    });
    return y + texts.length * pitch;
  }

  widthOf(text: string, style: TextStyle = {}): number {
    const { size = usualSize, bold, italic } = style;
    const key = `${bold ? 'b' : ''}${italic ? 'i' : ''} ${text}`;
    let width = this.widths.get(key);
    if (width === undefined) {
      width = this.document.widthOfString(this.chooseFont(text, style)) / size;
      if (this.widths.size >= mostWidths) this.widths.clear();
      this.widths.set(key, width);
    }
    return width * size;
  }

  /** The text in lines of at most that width. Its own line breaks stay; words that are too long are broken. */
  wrap(text: string, width: number, style: TextStyle = {}): string[] {
    const paragraphs = text.split(/\r\n|\r|\n/);
    this.letters += text.length + paragraphs.length * lettersOfLine;
    if (this.letters > mostLetters) throw badRequest('There is too much text in this document for a PDF.');
    return paragraphs.flatMap((paragraph) => this.wrapParagraph(paragraph.trimEnd(), width, style));
  }

  /** The size at which the widest of these texts fits, the given one at most. */
  sizeToFit(texts: readonly string[], width: number, style: TextStyle = {}): number {
    const { size = usualSize } = style;
    const widest = texts.reduce((most, text) => Math.max(most, this.widthOf(text, style)), 0);
    return widest > width ? (size * width) / widest : size;
  }

  fill(x: number, y: number, width: number, height: number, color: string): void {
    this.document.rect(x, y, width, height).fill(color);
  }

  /** Whoever clicks there on a screen gets to the address. */
  link(x: number, y: number, width: number, height: number, address: string): void {
    this.document.link(x, y, width, height, address);
  }

  /** A PNG or JPEG as large as fits the box; false when the bytes are no such picture. */
  image(
    bytes: Buffer,
    x: number,
    y: number,
    box: [width: number, height: number],
    align?: 'center' | 'right',
  ): boolean {
    let picture: Picture | undefined;
    try {
      picture = (this.document as unknown as { openImage(bytes: Buffer): Picture }).openImage(bytes);
      refuseEndless(picture);
      this.document.image(picture as unknown as Buffer, x, y, { fit: box, align });
      return true;
    } catch (error) {
      console.warn('A picture was left out of a PDF:', (error as Error).message);
      // The document would wait for ever for a picture that was begun.
      picture?.obj?.end();
      return false;
    }
  }

  /** How many there are so far. */
  get pageCount(): number {
    return this.document.bufferedPageRange().count;
  }

  addPage(): void {
    // Thousands of small pieces on each page would fill the memory until the last one is drawn.
    const { content } = this.document.page as unknown as { content: { buffer: Uint8Array[] } };
    content.buffer = [Buffer.concat(content.buffer)];
    this.document.addPage();
  }

  /** Draws on every page once their number is known. */
  onEachPage(draw: (page: number, pages: number) => void): void {
    this.foot = draw;
  }

  finish(): Promise<Buffer> {
    const { count } = this.document.bufferedPageRange();
    for (let page = 0; page < count && this.foot; page += 1) {
      this.document.switchToPage(page);
      this.foot(page + 1, count);
    }
    this.document.end();
    return this.finished;
  }

  private wrapParagraph(paragraph: string, width: number, style: TextStyle): string[] {
    if (this.fits(paragraph, width, style)) return [paragraph];
    const lines: string[] = [];
    let line = '';
    for (const word of paragraph.split(/(?<=\s)(?=\S)/)) {
      if (line && !this.fits(line + word, width, style)) {
        lines.push(line.trimEnd());
        line = '';
      }
      line += word;
      while (!this.fits(line, width, style)) {
        const fitting = this.fittingLetters(line, width, style);
        lines.push(line.slice(0, fitting));
        line = line.slice(fitting);
      }
    }
    return [...lines, line.trimEnd()];
  }

  private fits(line: string, width: number, style: TextStyle): boolean {
    const text = line.trimEnd();
    return text.length <= longestLine && this.widthOf(text, style) <= width;
  }

  private fittingLetters(text: string, width: number, style: TextStyle): number {
    let [fits, tooMany] = [1, Math.min(text.length, longestLine)];
    while (tooMany - fits > 1) {
      const middle = (fits + tooMany) >> 1;
      if (this.widthOf(text.slice(0, middle), style) > width) tooMany = middle;
      else fits = middle;
    }
    return fits;
  }

  /** Sets font and size for the text, and answers it in letters that the font has. */
  private chooseFont(text: string, { size = usualSize, bold, italic }: TextStyle): string {
    const letters = text.replace(/[−₹\t]/g, (sign) => written[sign]!);
    const face = `${bold ? 'Bold' : ''}${italic ? 'Italic' : ''}`;
    if (plainText.test(letters)) {
      this.document.font(`Helvetica${face && `-${face.replace('Italic', 'Oblique')}`}`, size);
      return letters;
    }
    this.document.font(liberationSans(face || 'Regular'), size);
    const { font } = (this.document as unknown as { _font: { font: FontGlyphs } })._font;
    const inFont = (letter: string) =>
      font.hasGlyphForCodePoint(letter.codePointAt(0)!) ? letter : emoji.test(letter) ? '' : '?';
    return [...letters].map(inFont).join('');
  }
}

/** What a PNG says of its size binds nobody: its packed pixels may hold any number more, which drawing would unfold. */
function refuseEndless({ width, height, imgData }: Picture): void {
  if (width * height > mostPixels) throw new RangeError('The picture has too many pixels');
  // At most eight bytes for each pixel, and a few at the head of each row.
  if (imgData) inflateSync(imgData, { maxOutputLength: height * (8 * width + 8) });
}

/** How high so many wrapped lines are. */
export function heightOfLines(count: number, size = usualSize): number {
  return count * lineHeight * size;
}

/** Lays rows below each other and over as many pages as they need; answers where the last one ends. */
export function flowRows(rows: readonly PdfRow[], { y: start, top, bottom, lastNeeds = 0, turnPage }: RowFlow): number {
  const waiting = rows.toReversed();
  let y = start;
  while (waiting.length > 0) {
    const row = waiting.pop()!;
    const needed = row.height + (waiting.length === 0 ? lastNeeds : 0);
    const parts = row.height > bottom - top ? row.split?.(bottom - y) : null;
    if (parts) {
      waiting.push(...parts.toReversed());
    } else if (y + needed > bottom && y > top) {
      waiting.push(row);
      turnPage(y);
      y = top;
    } else {
      row.draw(y);
      y += row.height;
    }
  }
  return y;
}

function liberationSans(face: string): string {
  return fileURLToPath(import.meta.resolve(`pdfjs-dist/standard_fonts/LiberationSans-${face}.ttf`));
}

function collect(document: PDFKit.PDFDocument): Promise<Buffer> {
  const chunks: Buffer[] = [];
  return new Promise((resolve, reject) => {
    document.on('data', (chunk: Buffer) => chunks.push(chunk));
    document.on('end', () => resolve(Buffer.concat(chunks)));
    document.on('error', reject);
  });
}
