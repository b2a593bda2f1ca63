// How long a large statement takes to be read, and what everybody else notices of that.
import { setTimeout as delay } from 'node:timers/promises';
import { register } from '../testing/session.ts';
import { statementPdf } from '../testing/statement-pdf.ts';
import { timesWhile } from './load.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

const lineCount = 15_000;
const megabytes = 50;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const books = await (await register(addresses.url)).createCompany();
  // The days run from 01/01 to 01/31 and start again, so index 31 is 01/01 once more and each date
  // lies within the period in the heading.
  const lines = Array.from({ length: lineCount }, (_, index) => [
    `01/${String((index % 31) + 1).padStart(2, '0')}`,
    60,
    `CARD PURCHASE ${index} HARBOUR`,
    400,
    '-4.50',
  ]);
  const pdf = await statementPdf([['01/01/2027 through 01/31/2027'], ...lines]);
  // Whatever else the file holds, its readers begin at the end.
  const padding = Buffer.alloc(megabytes * 1024 ** 2 - pdf.length - 1000, '% a picture\n');
  const form = new FormData();
  // The PDF stays in front, so the byte offsets inside it still hold, and its end from "startxref"
  // is repeated behind the padding. The 1,000 bytes taken off the padding leave room for that end.
  form.append(
    'pdfFiles',
    new Blob([Buffer.concat([pdf, padding, pdf.subarray(pdf.lastIndexOf('startxref'))])]),
    'a.pdf',
  );

  const readPage = () => books.get('/api/accounts');
  // The times of this first second are dropped: they warm up the server before the usual time is
  // taken.
  await timesWhile(readPage, delay(1000));
  const usualMs = median(await timesWhile(readPage, delay(2000)));
  const startedAt = performance.now();
  // Not awaited yet, so that pages can be read while the statement is being worked on.
  const answer = books.post('/api/bank-import/parse-pdf', form);
  const otherMs = median(await timesWhile(readPage, answer));
  // The promise has been passed on already; awaiting it again gives the same answer without a
  // second upload.
  const { transactions, error } = (await answer).body.results[0];
  if (transactions?.length !== lineCount) throw new Error(error ?? `${transactions.length} lines were read`);
  const seconds = (performance.now() - startedAt) / 1000;
  report({ what: `A statement of ${megabytes} MB with 15,000 lines`, value: seconds, unit: 's', atMost: 20 });
  report({ what: 'Other requests meanwhile', value: otherMs / usualMs, unit: 'times as long', atMost: 2 });
  await stop();
}
