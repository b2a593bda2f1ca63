// What a tax package may hold, and what server and page tell each other about packages that were sent.

/** By the keys of the selection, in the order of the package. */
export const TAX_PACKAGE_REPORT_LABELS = {
  incomeStatement: 'Income Statement',
  balanceSheet: 'Balance Sheet',
  trialBalance: 'Trial Balance',
  cashFlow: 'Cash Flow Statement',
  generalLedger: 'General Ledger Detail',
  expenseBreakdown: 'Expense Breakdown',
  chartOfAccounts: 'Chart of Accounts',
  arApAging: 'AR/AP Aging',
} as const;

export type PackageReport = keyof typeof TAX_PACKAGE_REPORT_LABELS;

export const packageReports = Object.keys(TAX_PACKAGE_REPORT_LABELS) as PackageReport[];

export type PackageFormat = 'pdf' | 'csv';

/** The event by which the server tells how far a package is. */
export const packageProgressEvent = 'tax-package-progress';

export interface PackageProgress {
  name: string;
  done: number;
  total: number;
}

/** A file on its way to the accountant. */
export interface PackageFile {
  filename: string;
  label: string;
  content_type: string;
  /** In Base64. */
  data: string;
  size_bytes: number;
}

export interface SendContext {
  companyName: string;
  lastAccountant: { accountant_name: string | null; accountant_email: string } | null;
  relayEnabled: boolean;
  maxTotalBytes: number;
  /** Why nothing can be sent from here, or null. */
  unavailable: string | null;
  /** Whether the user may offer the accountant direct access to the books. */
  mayOfferAccess: boolean;
}

export interface PreparedPackage {
  subject: string;
  html: string;
  connectCode: string | null;
  reusedInvitationId: number | null;
  expiresAt: string;
  relayReady: boolean;
  recipient: string;
}

export interface PackageSend {
  id: number;
  accountant_name: string | null;
  accountant_email: string;
  tax_year: number;
  package_format: string;
  file_manifest: Omit<PackageFile, 'data'>[];
  package_url: string;
  expires_at: string;
  status: 'sent' | 'revoked';
  revoked_at: string | null;
  connect_invitation_code: string | null;
  first_opened_at: string | null;
  last_opened_at: string | null;
  open_count: number;
  first_downloaded_at: string | null;
  download_count: number;
  created_at: string;
}

/** The same rule on page and server: something, an @, something, a period, something. */
export const isMailAddress = (text: string): boolean => /^[^@\s]+@[^@\s]+\.[^@\s]+$/.test(text);
