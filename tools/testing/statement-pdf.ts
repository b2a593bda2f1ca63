// Statements in PDF for tests, drawn text by text as banks do.
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import PDFDocument from 'pdfkit';
import { makeTestFolder } from './folder.ts';
import { releaseAfterTests } from './release.ts';

/** Each line is a list of texts, with the distance from the left margin where one doesn't follow the one before. */
export type StatementText = (string | number)[];

export async function statementPdf(lines: readonly StatementText[]): Promise<Buffer> {
  const document = new PDFDocument({ size: 'LETTER', margin: 0 });
  const content = buffer(document);
  document.fontSize(9);
  lines.forEach((line, index) => {
    const y = 40 + (index % 60) * 12;
    if (index > 0 && y === 40) document.addPage();
    let x = 40;
    for (const part of line) {
      if (typeof part === 'number') x = 40 + part;
      else if (part) document.text(part, x, y, { lineBreak: false });
    }
  });
  document.end();
  return content;
}

/** The path of such a file. */
export async function storeStatementPdf(lines: readonly StatementText[]): Promise<string> {
  const folder = makeTestFolder();
  releaseAfterTests(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'statement.pdf');
  writeFileSync(path, await statementPdf(lines));
  return path;
}
