// Statements that people bring as files: reading them, taking their lines over, taking an import back.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { actorOf, authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { type CompanyCall, pathId, type Route, readId, type UploadCall } from '../../../frame/server/routes.ts';
import type { FileRules, UploadedFile } from '../../../frame/server/uploads.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import type { PdfResult, ReadStatementFile } from '../../common/files/statements.ts';
import {
  listBankImports,
  rollBackBankImport,
  rollBackOtherImport,
  rollbackAnswer,
  rollbackRefusal,
} from './import-history.ts';
import { importBankLines } from './import-lines.ts';
import { deleteImportSession, loadImportSession, saveImportSession } from './import-session.ts';
import { findKnownLines } from './known-lines.ts';
import { extractStatementFromPdf } from './pdf/extract-statement.ts';
import type { readStatementFile } from './readers/statement-file-worker.ts';

/**
 * 50 × 1,024 × 1,024 = 52,428,800 bytes. The upload route takes it directly, the PDF route through
 * `handlePdfUpload`.
 */
const fileLimit = 50 * 1024 * 1024;

/** For the routes that take statements in PDF: `{ …, access: 'upload', ...handlePdfUpload, … }`. */
export const handlePdfUpload = { fileLimit, accepts: { field: 'pdfFiles', most: 10 } satisfies FileRules };

/**
 * `readUpload` takes the first file and no other, so `most` has to stay 1 unless it learns to
 * loop. PDFs are missing from the list because they go to `/parse-pdf`.
 */
const statementFiles: FileRules = {
  most: 1,
  extensions: {
    allowed: ['.csv', '.xlsx', '.xls', '.qif', '.qfx', '.qbo', '.txt', '.iif'],
    refusal: 'Invalid file type. Supported: CSV, Excel, QIF, QFX, QBO, Text, IIF',
  },
};

/** A year of a busy account. */
const manyLines = 50 * 1024 * 1024;

/**
 * Built while the module loads, so the constants that are spread or named in it must stand above.
 * `reader`, `limits` and `delimiters` may stand below, since the handlers read them when a request
 * comes.
 */
export const fileRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/bank-import/upload',
    access: 'upload',
    fileLimit,
    accepts: statementFiles,
    failure: 'The statement could not be read',
    handle: readUpload,
  },
  {
    method: 'POST',
    path: '/api/bank-import/parse-pdf',
    access: 'upload',
    ...handlePdfUpload,
    // The PDFs are read side by side, and `Promise.all` keeps their order. Each gives a list of
    // results, hence the `flat()`. Nothing is saved as a session here, unlike in `readUpload`.
    handle: async (call) => {
      if (call.files.length === 0) throw badRequest('No statement PDF uploaded');
      // Asked once for all the files, as the request names one account for them together.
      const isCard = await isCardAccount(call);
      return { results: (await Promise.all(call.files.map((file) => readPdf(file, isCard)))).flat() };
    },
  },
  {
    method: 'GET',
    path: '/api/bank-import/session',
    handle: async (call) => ({ session: await loadImportSession(call) }),
  },
  {
    method: 'DELETE',
    path: '/api/bank-import/session',
    handle: async (call) => {
      await deleteImportSession(call);
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-import/known-lines',
    bodyLimit: manyLines,
    writes: 'viewersToo',
    handle: async ({ companyId, body }) => {
      const { bankAccountId, transactions, source } = fieldsOf(body);
      if (!Array.isArray(transactions)) throw badRequest('transactions must be a list');
      // The cast names two fields, but `findKnownLines` also reads `description` and `checkNumber`
      // where a line has them. The list must keep its length and order, since the answer is
      // matched to it by place.
      const lines = transactions.map((line) => fieldsOf(line) as { date: unknown; amount: unknown });
      return { known: await findKnownLines(companyId, { bankAccountId, source, lines }) };
    },
  },
  {
    method: 'POST',
    path: '/api/bank-import/import-transactions',
    bodyLimit: manyLines,
    handle: async (call) => {
      const imported = await importBankLines(call.companyId, call.localUserId, call.body);
      // The saved reading goes after the import has returned, and not when the answer has no
      // batch. An import that throws leaves it as well, so the user can try again.
      if (imported.batchId !== null) await deleteImportSession(call);
      return imported;
    },
  },
  {
    method: 'GET',
    path: '/api/bank-import/history',
    handle: async ({ companyId }) => ({ history: await listBankImports(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/rollback-import/:batchId',
    handle: async (call) => {
      try {
        // Inside the `try`, so that a bad id is also refused in the form that `rollbackRefusal`
        // gives.
        const batchId = pathId(call, 'This import is no longer there', 'batchId');
        // Asked first, because one path serves both kinds of batch. Null also comes back for a
        // batch of another company; `rollBackBankImport` then looks it up with its own conditions
        // and refuses it as not found.
        const counts = await rollBackOtherImport(authorOf(call), batchId);
        if (counts) {
          // Turns `{ accounts: 3 }` into `{ accounts: { deleted: 3 } }`, the shape that
          // `rollbackAnswer` gives for statements.
          const results = Object.entries(counts).map(([kind, deleted]) => [kind, { deleted }]);
          return { success: true, results: Object.fromEntries(results) };
        }
        return rollbackAnswer(await rollBackBankImport(call.companyId, actorOf(call), batchId));
      } catch (error) {
        // Errors that are no `Refusal` come back from `rollbackRefusal` unchanged and are thrown
        // on as they were.
        throw rollbackRefusal(error);
      }
    },
  },
];

/**
 * The worker is found by this path and by the function's name as text, while the import above
 * brings in its type alone. Whoever moves or renames it must change both here.
 */
const reader = join(import.meta.dirname, 'readers/statement-file-worker.ts');
const limits = { timeoutMs: 60_000, tooMuch: 'This file is too large or damaged. Download a shorter period.' };

/** What was read is kept for the user until it is imported. */
async function readUpload(call: UploadCall): Promise<ReadStatementFile> {
  const [file] = call.files;
  if (!file) throw badRequest('No file uploaded');
  // Form fields arrive as text: the word `false` alone turns the header off, and a missing field
  // means there is one.
  const { hasHeader, delimiter = '', bankAccount } = call.body as Record<string, string | undefined>;
  const { path, filename } = file;
  // A name from the table becomes its character, so `tab` gives a real tab; anything else, such as
  // `#`, is passed on as it was sent.
  const table = { hasHeader: hasHeader !== 'false', delimiter: delimiters[delimiter] ?? delimiter };
  // Without a known account the reader starts from "no card", whereas PDFs are given `undefined`.
  // What the reader answers as `isCard` is what the session keeps.
  const asked = { path, filename, isCard: (await isCardAccount(call)) ?? false, ...table };
  const read = await runInWorker<typeof readStatementFile>(reader, 'readStatementFile', asked, limits);
  const { format, lines, isCard, isTurned } = read;
  // Refused before saving, so a file without lines doesn't replace an earlier session.
  if (lines.length === 0) throw badRequest(`No bank lines were found in ${filename}.`);
  // `requestKey` is made once for each reading and stored with it, so a session that is loaded
  // again carries the same key.
  const fileInfo = {
    ...{ filename, format, isCard, isTurned },
    bankAccountId: readId(bankAccount),
    requestKey: randomUUID(),
  };
  const session = { transactions: lines, fileInfo };
  // Takes the place of whatever this user had saved in this company, as there is one session for
  // each.
  await saveImportSession(call, session);
  return session;
}

const delimiters: Record<string, string> = { tab: '\t', comma: ',', semicolon: ';', pipe: '|', auto: '' };

/**
 * A PDF that is refused becomes a result with its file name and the reason, so the others still
 * reach the user. Any other error fails the whole request.
 */
async function readPdf({ path, filename }: UploadedFile, isCard: boolean | undefined): Promise<PdfResult[]> {
  try {
    return (await extractStatementFromPdf(path, isCard)).map((statement) => ({ filename, ...statement }));
  } catch (error) {
    if (error instanceof Refusal) return [{ filename, error: error.message }];
    throw error;
  }
}

/** Undefined when no account is named: the statement tells then. */
async function isCardAccount({ companyId, body }: CompanyCall): Promise<boolean | undefined> {
  const { rows } = await database.query<{ account_type: string }>(
    'SELECT account_type FROM accounts WHERE company_id = $1 AND id = $2',
    [companyId, readId(fieldsOf(body).bankAccount)],
  );
  // No row gives `undefined`, an account of another type `false`. An account of another company
  // finds no row either, and so counts as not named.
  return rows[0] && rows[0].account_type === 'Credit Card';
}
