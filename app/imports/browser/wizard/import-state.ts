// What the migration wizard holds between its steps. It belongs to one window and the company that is open in it.
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { type ListName, listNames, type MasterLists } from '../../common/master-lists.ts';
import type { AccountToCreate, OpeningBalance, ParsedTransactions } from '../../common/migration-answers.ts';
import type { ListedTransaction } from '../../common/transaction-lists.ts';

/**
 * Holds all that the steps of the wizard gather in one object, qbImportState, which they read and
 * change in place. Its first values come from initialState, which runs again whenever the company
 * changes. Object.assign then fills the same object, so modules that imported it see the fresh
 * values, while a reference kept to an inner part such as phase1Data would still point to the
 * former company's.
 */
export type Platform = 'quickbooks-desktop' | 'quickbooks-online' | 'xero' | 'manual';
export type Phase = 1 | 2 | 3 | 4;

interface ImportState {
  platform: Platform | null;
  /** None on the landing. */
  currentPhase: Phase | null;
  /**
   * itemAccountMap leads from the income account named in the items to the account chosen for it.
   * It is missing until a choice is made.
   */
  phase1Data: MasterLists & { itemGroupMembers: unknown[]; itemAccountMap?: Record<string, string> };
  phase2ImportType: 'trial-balance' | 'balance-sheet';
  phase2Data: {
    /**
     * Text such as '2026-05-06', which sorts by its characters in the order of the days.
     */
    migrationDate: string | null;
    trialBalance: OpeningBalance[];
    accountsToCreate: AccountToCreate[];
    parentAccounts: unknown[];
  };
  phase3Data: { transactions: ParsedTransactions['transactions']; file: ParsedTransactions | null };
  detailedImportData: {
    customerTransactions: ListedTransaction[] | null;
    vendorTransactions: ListedTransaction[] | null;
    customerFile: File | null;
    vendorFile: File | null;
    importCompleted: boolean;
  };
}

/**
 * A function and not a constant, so that each call gives new arrays and no record is carried over.
 * The cast is needed because Object.fromEntries forgets the names of the keys.
 */
export const emptyLists = (): ImportState['phase1Data'] => ({
  ...(Object.fromEntries(listNames.map((list) => [list, []])) as unknown as MasterLists),
  itemGroupMembers: [],
});

export const noReports = (): ImportState['detailedImportData'] => ({
  customerTransactions: null,
  vendorTransactions: null,
  customerFile: null,
  vendorFile: null,
  importCompleted: false,
});

const initialState = (): ImportState => ({
  platform: null,
  currentPhase: null,
  phase1Data: emptyLists(),
  phase2ImportType: 'trial-balance',
  phase2Data: { migrationDate: null, trialBalance: [], accountsToCreate: [], parentAccounts: [] },
  phase3Data: { transactions: [], file: null },
  detailedImportData: noReports(),
});

export const qbImportState: ImportState = initialState();

/** Nothing of one company's migration is seen or sent in another's. */
onCompanyChanged(() => Object.assign(qbImportState, initialState()));

export const platformNames: Record<Platform, string> = {
  'quickbooks-desktop': 'QuickBooks Desktop',
  'quickbooks-online': 'QuickBooks Online',
  xero: 'Xero',
  manual: 'Spreadsheets',
};

/** As in the ids of the elements: 'Accounts' of 'accounts'. */
export const idPart = (list: ListName): string => list[0]!.toUpperCase() + list.slice(1);
