// What a statement in PDF says, for the import of statements and for reconciliation. The language model reads it, with the
// installation's own key or through the cloud service; where neither can, this program does.
import { join } from 'node:path';
import { centsToNumber } from '../../../../frame/common/money.ts';
import { callCloud, isKnownToCloud } from '../../../../frame/server/cloud.ts';
import { getAnthropicClient } from '../../../../frame/server/language-model.ts';
import { runInWorker } from '../../../../frame/server/workers.ts';
import type { PdfStatement } from '../../../common/files/statements.ts';
import { type ExtractedStatement, extractInParts, readExtraction } from './ai-extraction.ts';
import type { ReadPart, ReadStatement, readStatementPdf } from './statement-worker.ts';

const worker = join(import.meta.dirname, 'statement-worker.ts');
const limits = {
  timeoutMs: 60_000,
  tooMuch: 'Could not read the PDF: It takes too long. Download the statement as a CSV or QBO file instead.',
};

/**
 * Reads the file at this path, or refuses it with a sentence for the user: one statement for each account that it holds.
 * Who knows whether the account is a card says so; else the statement's own words tell.
 */
export async function extractStatementFromPdf(path: string, isCard?: boolean): Promise<PdfStatement[]> {
  const read = await runInWorker<typeof readStatementPdf>(worker, 'readStatementPdf', { path, isCard }, limits);
  return Promise.all(read.parts.map((part) => extractPart(read, part)));
}

async function extractPart(read: ReadStatement, part: ReadPart): Promise<PdfStatement> {
  // The period stands above the first account.
  const text = part.account ? `Statement date: ${read.statementDate}\n${part.text}` : part.text;
  const { source, ...extracted } = (await askModel(text)) ?? readByRules(read, part);
  const inBooks = (printed: number | null, scanned: number | null) => {
    if (printed === null) return scanned === null ? null : centsToNumber(scanned);
    return printed && read.isCard ? -printed : printed;
  };
  return {
    source,
    isCard: read.isCard,
    bank: read.bank,
    statementDate: extracted.statementDate ?? read.statementDate,
    openingBalance: inBooks(extracted.openingBalance, part.balances.opening),
    endingBalance: inBooks(extracted.endingBalance, part.balances.closing),
    transactions: extracted.transactions,
    ...(part.account && { account: part.account }),
  };
}

type Reading = ExtractedStatement & { source: string };

/** Null when no model is there, or none has read a single line. */
async function askModel(text: string): Promise<Reading | null> {
  const roads = [
    { source: 'AI, own key', read: readWithOwnKey },
    { source: 'AI', read: readThroughCloud },
  ];
  for (const { source, read } of roads) {
    try {
      const extracted = await read(text);
      if (extracted && extracted.transactions.length > 0) return { source, ...extracted };
    } catch (error) {
      console.warn(`A statement could not be read (${source}):`, (error as Error).message);
    }
  }
  return null;
}

async function readWithOwnKey(text: string): Promise<ExtractedStatement | null> {
  const client = await getAnthropicClient();
  return client && extractInParts(client, text);
}

async function readThroughCloud(text: string): Promise<ExtractedStatement | null> {
  if (!(await isKnownToCloud())) return null;
  const call = { method: 'POST', body: { text }, timeoutMs: 120_000, retries: 0 } as const;
  const { ok, status, body } = await callCloud('/api/ai/extract-statement', call);
  if (!ok) throw new Error(`The cloud service answered ${status}`);
  return readExtraction(body);
}

function readByRules({ statementDate }: ReadStatement, { rows }: ReadPart): Reading {
  return {
    source: 'text of the PDF',
    statementDate,
    openingBalance: null,
    endingBalance: null,
    transactions: rows.map(({ date, description, memo, cents, isSignGuessed, isDoubtful }) => ({
      date,
      description,
      memo,
      amount: centsToNumber(cents),
      ...(isSignGuessed && { isSignGuessed }),
      ...(isDoubtful && { isDoubtful }),
    })),
  };
}
