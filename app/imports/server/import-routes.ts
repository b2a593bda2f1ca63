// The phases of a migration: each has a preview, which writes nothing, and a run.
import { authorOf } from '../../frame/server/audit.ts';
import type { CompanyCall, Route, UploadCall } from '../../frame/server/routes.ts';
import type { FileRules } from '../../frame/server/uploads.ts';
import { diagnoseBalanceSheet } from './balances/diagnostic.ts';
import { executeBalanceSheetImport, executePhase2 } from './balances/opening-balances.ts';
import { parseBalanceSheet, parseTrialBalance } from './balances/parse-balances.ts';
import { answering } from './batches/answers.ts';
import { importDetailedLists } from './documents/detailed-lists.ts';
import { previewSynthesis, synthesizeDocuments } from './documents/synthesis.ts';
import { listSuspense, resolveSuspense } from './finders/suspense.ts';
import { executePhase3 } from './history/history.ts';
import { parseTransactions } from './history/transaction-files.ts';
import { autoMap } from './lists/auto-map.ts';
import { executePhase1 } from './lists/master-data.ts';
import { parseMasterData } from './lists/parse-list.ts';
import { filesToMend, mendDuplicateAccounts } from './repair/duplicate-accounts.ts';
import { importTemplates } from './templates/memorized-listing.ts';

/**
 * Shared by the uploads below. `parseTransactions` likewise takes the first file and refuses a
 * call without one.
 */
export const oneFile: FileRules = { field: 'file', most: 1 };
/** Years of a busy company, and lists of all its customers. */
const large = 200 * 1024 * 1024;
/**
 * Runs carry their records or choices as JSON in the body instead of a file, so the body needs a
 * limit of its own: 50 * 1024 * 1024 is 52,428,800 bytes.
 */
const longList = 50 * 1024 * 1024;

/**
 * `as const` keeps 'POST' and 'upload' as literal types. Widened to string they would no longer
 * fit `Route` once spread into the table.
 */
const upload = { method: 'POST', access: 'upload', accepts: oneFile, fileLimit: large } as const;
/**
 * For calls whose body may be long. Routes that post little, such as the one for suspense
 * accounts, write out their method and go without this limit.
 */
const run = { method: 'POST', bodyLimit: longList } as const;

/**
 * The order within an entry matters: the shared settings are spread first, so that a key written
 * after them wins, as `accepts: filesToMend` does for the repair of duplicate accounts. Handlers
 * that write take their author from `authorOf(call)`, while previews get by with the call or the
 * id of its company. A file and its run are two separate calls; for transactions the `fileId` in
 * the body of the run ties them together.
 */
export const importRoutes: Route[] = [
  {
    ...upload,
    path: '/api/qb-import/parse-master-data',
    handle: answering((call: UploadCall) => parseMasterData(call)),
  },
  {
    ...run,
    path: '/api/qb-import/execute-phase1',
    handle: answering((call: CompanyCall) => executePhase1(authorOf(call), call.userRole, call.body)),
  },
  {
    ...upload,
    path: '/api/qb-import/parse-trial-balance',
    handle: answering((call: UploadCall) => parseTrialBalance(call)),
  },
  {
    ...run,
    path: '/api/qb-import/execute-phase2',
    handle: answering((call: CompanyCall) => executePhase2(authorOf(call), call.body)),
  },
  {
    ...upload,
    path: '/api/qb-import/parse-balance-sheet',
    handle: answering((call: UploadCall) => parseBalanceSheet(call)),
  },
  {
    ...run,
    path: '/api/qb-import/execute-balance-sheet',
    handle: answering((call: CompanyCall) => executeBalanceSheetImport(authorOf(call), call.body)),
  },
  {
    method: 'GET',
    path: '/api/debug/bs-import',
    // Passed on without `answering`, as are the preview of the synthesis and the import of
    // templates. Whoever moves a handler into or out of that wrapper changes how its route
    // answers.
    handle: ({ companyId }) => diagnoseBalanceSheet(companyId),
  },
  {
    ...upload,
    path: '/api/qb-import/parse-transactions',
    handle: answering((call: UploadCall) => parseTransactions(call)),
  },
  {
    ...run,
    path: '/api/qb-import/execute-phase3',
    handle: answering((call: CompanyCall) => executePhase3(authorOf(call), call.body)),
  },
  {
    ...run,
    path: '/api/qb-import/import-detailed-bills-invoices',
    handle: answering((call: CompanyCall) => importDetailedLists(authorOf(call), call.body)),
  },
  {
    method: 'POST',
    path: '/api/qb-import/synthesize-bills-invoices',
    handle: answering(async (call: CompanyCall) => ({
      success: true,
      stats: await synthesizeDocuments(authorOf(call)),
    })),
  },
  {
    method: 'GET',
    path: '/api/qb-import/synthesize-preview',
    // Needs the id of the company alone, as it works on what is in the books already and takes
    // neither file nor body.
    handle: ({ companyId }) => previewSynthesis(companyId),
  },
  {
    method: 'GET',
    path: '/api/qb-import/suspense-accounts',
    handle: answering(({ companyId }: CompanyCall) => listSuspense(companyId)),
  },
  {
    method: 'POST',
    path: '/api/qb-import/resolve-suspense',
    handle: answering(async (call: CompanyCall) => {
      // The results are wrapped here because `resolveSuspense` gives them bare; the synthesis
      // above does the same with its stats.
      return { success: true, results: await resolveSuspense(authorOf(call), call.body) };
    }),
  },
  {
    method: 'POST',
    path: '/api/qb-import/auto-map',
    handle: answering(({ companyId, body }: CompanyCall) => autoMap(companyId, body)),
  },
  {
    ...upload,
    accepts: filesToMend,
    path: '/api/qb-import/fix-duplicate-children',
    handle: answering(mendDuplicateAccounts),
  },
  {
    ...run,
    path: '/api/memorized-transactions/import-qb',
    // Lies under another path than the rest, but shares the long body limit, since a listing of
    // templates comes in the body as well.
    handle: (call) => importTemplates(authorOf(call), call.body),
  },
];
