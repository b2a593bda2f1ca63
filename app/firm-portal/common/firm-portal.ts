// What the server tells the firm and its clients of a portal.

export interface PortalSettings {
  /**
   * One row of settings belongs to one company, and the server looks it up by this id.
   */
  company_id: number;
  is_portal_enabled: boolean;
  firm_name: string | null;
  firm_logo_path: string | null;
  firm_tagline: string | null;
  primary_color: string;
  secondary_color: string;
  welcome_message: string | null;
  /**
   * False makes the income statement and the balance sheet refuse with an error. The server
   * compares with false, so a company without a settings row counts as allowed.
   */
  show_financials: boolean;
  /**
   * False refuses the upload and the list of the clients. The upload and the list of the firm do
   * not look at it.
   */
  show_documents: boolean;
  show_messages: boolean;
}

export const usualColors = { primary: '#667eea', secondary: '#764ba2' };

/** Of a file, before it travels as Base64. */
export const largestFile = 10 * 1024 * 1024;

/** The thread is read as a whole, and nobody can delete from it. */
export const longestMessage = 10_000;

export interface SettingsAnswer {
  settings: PortalSettings;
  /** Where clients sign in. */
  portalUrl: string;
  /** False while that opens in the firm's own network only. */
  opensOutside: boolean;
}

export interface Invitation {
  id: number;
  company_id: number;
  invited_by: number | null;
  invitation_code: string;
  client_name: string | null;
  email: string;
  status: 'pending' | 'accepted' | 'revoked';
  expires_at: string;
  accepted_at: string | null;
  created_at: string;
}

/**
 * The row itself knows the inviter by id only, so the list brings the name along.
 */
export type ListedInvitation = Invitation & { invited_by_name: string | null };

export interface PortalUser {
  id: number;
  email: string;
  client_name: string | null;
  is_active: boolean;
  last_login: string | null;
  created_at: string;
}

export interface PortalDocument {
  id: number;
  file_name: string;
  file_type: string;
  /**
   * The queries cast it to float8, so a number arrives here and not text.
   */
  file_size: number;
  description: string | null;
  created_at: string;
}

export type Side = 'accountant' | 'client';

/**
 * The list of the firm includes hidden documents, so it carries the flag. The list of the clients
 * filters by it and leaves it out.
 */
export type FirmDocument = PortalDocument & { uploaded_by_type: Side; is_visible_to_client: boolean };

export interface PortalMessage {
  id: number;
  company_id: number;
  sender_type: Side;
  sender_id: number | null;
  /**
   * Where it is null or empty, the thread shows the side in its place.
   */
  sender_name: string | null;
  message: string;
  is_read: boolean;
  created_at: string;
}

export interface PortalActivity {
  id: number;
  actor_name: string | null;
  action: string;
  details: string | null;
  ip_address: string | null;
  created_at: string;
}

export interface PortalFigures {
  /**
   * Accounts that are not active are left out of both counts.
   */
  users: { total: number; active30d: number };
  /**
   * The two sides add up to the total: of 10 messages with 7 from clients, 3 are the accountant's.
   */
  messages: { total: number; fromClients: number; fromAccountant: number };
  documents: { total: number; fromClients: number };
  /**
   * Entries of the activity log from the last seven days.
   */
  recentActivity: number;
  invitations: { pending: number; accepted: number; revoked: number };
}

export interface InvitedPerson {
  email: string;
  clientName: string | null;
  companyName: string;
  firmName: string;
  firmLogo: string | null;
  firmTagline: string | null;
  primaryColor: string | null;
  secondaryColor: string | null;
}

export interface Profile {
  user: { id: number; email: string; clientName: string | null; companyId: number; companyName: string };
  branding: {
    firmName: string;
    firmLogo: string | null;
    firmTagline: string | null;
    primaryColor: string;
    secondaryColor: string;
    welcomeMessage: string | null;
  };
  features: { showFinancials: boolean; showDocuments: boolean; showMessages: boolean };
}

export interface ClientInvoice {
  id: number;
  invoice_number: string;
  invoice_date: string;
  /**
   * An invoice without one is never counted as overdue.
   */
  due_date: string | null;
  /**
   * Text, because a JavaScript number cannot hold a decimal such as 0.10 exactly.
   */
  total_amount: string;
  amount_paid: string;
  /** Nothing for drafts and void ones. */
  balance_due: string;
  status: string;
  payment_status: 'paid' | 'partial' | 'unpaid';
  currency_code: string;
  customer_name: string | null;
  customer_email: string | null;
}

/** Decimals in the company's currency, counts included. */
export interface InvoiceSummary {
  /**
   * The only figure here that includes drafts and void invoices.
   */
  total_invoices: string;
  total_billed: string;
  total_paid: string;
  total_outstanding: string;
  open_invoices: string;
  /**
   * These are among the open ones as well, so the two counts must not be added.
   */
  overdue_invoices: string;
}

export interface ClientGateway {
  id: number;
  api_key_public: string | null;
  /**
   * No column of the settings table: the server adds it from the payment service before it
   * answers.
   */
  script_url: string;
  is_live_mode: boolean;
  default_fee_percentage: string | null;
  default_fee_flat: string | null;
  who_pays_fees: string | null;
}

/**
 * Lines of the income statement fill `periodActivity`, and those of the balance sheet fill
 * `balance`. A line whose figure is zero is dropped before it gets here.
 */
export interface ReportRow {
  accountNumber: string | null;
  accountName: string;
  periodActivity?: number;
  balance?: number;
}

export interface ClientIncomeStatement {
  accountingMethod: string;
  income: ReportRow[];
  costOfGoodsSold: ReportRow[];
  expenses: ReportRow[];
  otherIncome: ReportRow[];
  otherExpenses: ReportRow[];
  /**
   * Passed on as the report has worked them out, not added up again from the rows.
   */
  totals: {
    totalIncome: number;
    totalCOGS: number;
    grossProfit: number;
    totalExpenses: number;
    totalOtherIncome: number;
    totalOtherExpenses: number;
    netIncome: number;
  };
}

/**
 * Each list joins several sections of the full report: assets hold the current, the fixed and the
 * other ones.
 */
export interface ClientBalanceSheet {
  accountingMethod: string;
  assets: ReportRow[];
  liabilities: ReportRow[];
  equity: ReportRow[];
  totals: { totalAssets: number; totalLiabilities: number; totalEquity: number };
}
