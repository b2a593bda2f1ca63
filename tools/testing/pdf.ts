// Reads back what a PDF says, for tests of papers.
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';

/** One text for each page, with a line for each line of the page; parts of a line have a blank between them. */
export async function readPdf(bytes: Uint8Array): Promise<string[]> {
  const task = getDocument({ data: new Uint8Array(bytes), verbosity: 0 });
  const document = await task.promise;
  try {
    const pages = Array.from({ length: document.numPages }, (_, index) => document.getPage(index + 1));
    return await Promise.all(pages.map(async (page) => linesOf((await (await page).getTextContent()).items as Item[])));
  } finally {
    await task.destroy();
  }
}

interface Item {
  str: string;
  /** The last two are where the text starts. */
  transform: number[];
}

function linesOf(items: Item[]): string {
  const placed = items
    .filter(({ str }) => str.trim())
    .map(({ str, transform }) => ({ text: str.trim(), x: transform[4]!, y: Math.round(transform[5]!) }));
  const lines = Map.groupBy(placed, ({ y }) => y);
  return [...lines]
    .sort(([upper], [lower]) => lower - upper)
    .map(([, parts]) =>
      parts
        .sort((left, right) => left.x - right.x)
        .map(({ text }) => text)
        .join(' '),
    )
    .join('\n');
}
