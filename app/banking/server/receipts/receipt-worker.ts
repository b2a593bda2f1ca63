// Opens the files of receipts, in a process of its own: one from anywhere may be built to take all time and memory.
import { readFile } from 'node:fs/promises';
import convert from 'heic-convert';
import type { ReceiptExtraction } from '../../common/receipts/receipts.ts';
import { readPdfText } from '../files/pdf/pdf-lines.ts';
import { extractReceiptDataRules } from './receipt-rules.ts';

/** A receipt is a page or two; a book that was uploaded by mistake isn't searched to its end. */
const mostCharacters = 100_000;

export async function readReceiptPdf({ path, type }: { path: string; type: string }): Promise<ReceiptExtraction> {
  return extractReceiptDataRules(await readDocumentText(path), type);
}

/** Empty for pages that were only scanned. */
export async function readDocumentText(path: string): Promise<string> {
  const { lines } = await readPdfText(path);
  return lines
    .map((line) => line.text)
    .join('\n')
    .slice(0, mostCharacters);
}

/** Neither browsers nor the language model read the format of phones. */
export async function convertHeic(path: string): Promise<Uint8Array> {
  return new Uint8Array(await convert({ buffer: await readFile(path), format: 'JPEG', quality: 0.85 }));
}
