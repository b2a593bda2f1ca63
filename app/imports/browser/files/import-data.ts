// What was read of files before they go through the phases.
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { ListRecord } from '../../common/master-lists.ts';
import type { ParsedTransactions } from '../../common/migration-answers.ts';
import type { TrialBalanceLine } from '../../common/page-files.ts';
import type { Platform } from '../wizard/import-state.ts';

/**
 * The order counts: elsewhere answers are matched to these lists by position, accounts first.
 */
export const mappedLists = ['accounts', 'customers', 'vendors'] as const;
export type MappedList = (typeof mappedLists)[number];

interface ImportData {
  platform: Platform | null;
  currentStep: 1 | 2 | 3;
  files: Record<MappedList | 'trialBalance', File | null> & { transactions?: File };
  parsedData: Record<MappedList, ListRecord[]> & {
    trialBalance: TrialBalanceLine[];
    transactions?: ParsedTransactions['transactions'];
  };
  /** The one file of the import of a single file. */
  file: File | null;
}

/**
 * Each call builds new objects and arrays, so a reset never brings back records of an earlier
 * import. `transactions` is absent from both until something is parsed.
 */
export const noFiles = (): Pick<ImportData, 'files' | 'parsedData' | 'file'> => ({
  files: { accounts: null, customers: null, vendors: null, trialBalance: null },
  parsedData: { accounts: [], customers: [], vendors: [], trialBalance: [] },
  file: null,
});

export const qbImportData: ImportData = { platform: null, currentStep: 1, ...noFiles() };

// The shared object is changed in place because other modules hold a reference to it. `files` and
// `parsedData` are replaced whole, which drops their optional `transactions` too.
onCompanyChanged(() => Object.assign(qbImportData, { platform: null, currentStep: 1, ...noFiles() }));
