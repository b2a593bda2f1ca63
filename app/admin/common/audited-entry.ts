/** A journal entry as the audit log keeps it, before or after a change. */
export interface AuditedEntry {
  id: number;
  date: string;
  reference: string | null;
  description: string | null;
  total: number;
  voided: boolean;
  lines: { account: string; debit: number; credit: number; memo: string | null }[] | null;
}
