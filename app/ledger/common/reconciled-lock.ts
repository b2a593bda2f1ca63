/** Whether a completed reconciliation has cleared lines of an entry, and which. */
export interface ReconciledLock {
  locked: boolean;
  entries: {
    accountId: number;
    accountName: string;
    reconciledDate: string | null;
    batchId: string | null;
    /** Debit less credit. */
    netAmount: number;
  }[];
}
