// What the routes of an assisted migration answer, for the server and the customer's panel.
import type { FileKind, FileKindName } from './file-kinds.ts';

export type JobStatus = 'intake' | 'uploaded' | 'submitted' | 'in_progress' | 'delivered';

export interface MigrationJob {
  id: number;
  company_id: number;
  status: JobStatus;
  platform: string | null;
  cutover_date: string | null;
  history_depth: 'standard' | 'full' | null;
  record_detail: string | null;
  connected_systems: string | null;
  customer_notes: string | null;
  /** Of the company, as 'MM-DD'. */
  fiscal_year_end: string | null;
  through_date: string | null;
  start_by: string | null;
  submitted_at: string | null;
  started_at: string | null;
  delivered_at: string | null;
  created_by: number | null;
  ticket_id: string | null;
}

export const platforms = {
  'quickbooks-desktop': 'QuickBooks Desktop',
  'quickbooks-online': 'QuickBooks Online',
} as const;

/** How invoices and bills come across. */
export const recordDetails = {
  full: 'Every invoice and bill, with its payments',
  open: 'Only what is still open',
} as const;

export interface MigrationFile {
  id: number;
  file_kind: string;
  original_name: string;
  size_bytes: number;
  uploaded_at: string;
}

export interface CutoverOptions {
  fiscalYearEnd: string;
  fiscalYearEnds: { date: string; yearsOfHistory: number; label: string }[];
  recommended: string;
  recommendedLabel: string;
  sooner: string;
  soonerLabel: string;
}

export interface OperatorAccess {
  active: boolean;
  grantedTo?: string;
  expiresAt?: string;
  connected?: boolean;
}

export interface JobAnswer {
  job: MigrationJob | null;
  files: MigrationFile[];
  fileKinds: Record<string, FileKind>;
  requiredImport: FileKindName[];
  missingImport: FileKindName[];
  requiredBaseline: FileKindName[];
  missingBaseline: FileKindName[];
  cutover: CutoverOptions;
  access: OperatorAccess;
  accessDays: number;
}

export interface ThreadMessage {
  message: string;
  sender_name: string | null;
  sender_type: string;
  created_at: string;
}

/** One figure of the old program beside that of these books. */
export interface TieoutCheck {
  checkKind: string;
  checkLabel: string;
  lineKey: string;
  label: string;
  quickbooks: number;
  corvanta: number;
  difference: number;
  matched: boolean;
  explanation: string | null;
  note: string | null;
}

export interface TieoutReport {
  passed: boolean;
  summary: { matched: number; total: number; unresolved: number };
  /** Reports of the old program that were needed and never came. */
  missing: string[];
  checks: TieoutCheck[];
}
