// What the accountant's workspace shows, as the server answers it.

export interface ClientMetrics {
  total_assets: number;
  total_liabilities: number;
  current_month_revenue: number;
}

export interface ClientCompany {
  id: number;
  name: string;
  created_at: string;
  accounting_method: string | null;
  role_id: number | null;
  role_name: string | null;
  /** When this accountant last worked there. */
  last_accessed: string | null;
  user_count: number;
  pending_items_count: number;
  metrics: ClientMetrics;
}

export interface ClientDashboard {
  companies: ClientCompany[];
  summary: { totalClients: number; activeClients: number; totalPendingItems: number };
}

/**
 * The company's id may be null while its name is still a text, so a note has something to show
 * either way.
 */
export interface ClientNote {
  id: number;
  company_id: number | null;
  company_name: string;
  note_category: string | null;
  note_text: string | null;
  /**
   * One element per tag; the form takes them as one text with commas.
   */
  tags: string[];
  is_resolved: boolean;
  created_at: string;
  updated_at: string;
  created_by_username: string;
  document_count: number;
}

/**
 * `as const` keeps the literal values, from which the keys of the texts below are derived.
 */
export const taskStatuses = ['pending', 'in_progress', 'completed', 'deferred'] as const;

/**
 * A status added to the list above without its texts here does not compile.
 */
export const taskStatusTexts: Record<(typeof taskStatuses)[number], { title: string; empty: string }> = {
  pending: { title: 'Pending', empty: 'No pending tasks' },
  in_progress: { title: 'In Progress', empty: 'No tasks in progress' },
  completed: { title: 'Completed', empty: 'No completed tasks' },
  deferred: { title: 'Deferred', empty: 'No deferred tasks' },
};

export interface ChecklistItem {
  text: string;
  completed: boolean;
}

export interface AccountantTask {
  id: number;
  company_id: number | null;
  company_name: string | null;
  task_name: string | null;
  task_type: string | null;
  due_date: string | null;
  /**
   * Any text or null, not only one of `taskStatuses`, so check it before looking up its texts.
   */
  status: string | null;
  /**
   * Never null: a task without a checklist has an empty list.
   */
  checklist_items: ChecklistItem[];
  notes: string | null;
}

export interface TrialBalanceSheet {
  companyName: string;
  asOfDate: string;
  accounts: {
    id: number;
    account_number: string | null;
    account_name: string;
    account_type: string;
    /**
     * A text, unlike the totals below. Convert it before adding, since '10' + '5' gives '105'.
     */
    balance: string;
  }[];
  /**
   * The server sends the difference and the verdict along with the sums, so a reader need not work
   * them out.
   */
  totals: { totalDebits: number; totalCredits: number; difference: number; inBalance: boolean };
}

export interface ReviewedClient {
  company_id: number;
  company_name: string;
  bank_account_count: number;
  /**
   * Null is possible here, and `status` has a value of its own, 'never', so handle both.
   */
  last_reconciled: string | null;
  unreconciled_balance: number;
  status: 'never' | 'current' | 'overdue';
}

export interface SessionEvent {
  id: number;
  user_id: number;
  username: string;
  event_type: string | null;
  description: string | null;
  timestamp: string;
  ip_address: string | null;
  company_id: number;
}

export interface AuditTrail {
  events: SessionEvent[];
  /**
   * The people to choose from come with the events, each by id and name.
   */
  filters: { users: { id: number; username: string }[] };
}

export interface QueuedEntry {
  id: number;
  company_id: number;
  company_name: string;
  transaction_date: string;
  description: string | null;
  reference_number: string | null;
  /**
   * A text as well; the counts in the queue's summary are numbers.
   */
  total_amount: string;
  review_status: string;
  created_by: number;
  created_by_username: string;
  /**
   * This and the time below can each be null; the type does not tie them together.
   */
  reviewed_by: number | null;
  reviewed_at: string | null;
}

export interface ReviewQueue {
  entries: QueuedEntry[];
  summary: { total: number; pending: number; flagged: number; reviewed: number };
}

/**
 * There is no account id, so an account can be matched between two periods by its name only.
 */
export interface ReviewedItem {
  account_name: string;
  balance: number;
}

export interface StatementReview {
  companyName: string;
  periods: { current: { from: string; to: string }; prior: { from: string; to: string } };
  /**
   * The two periods are separate lists and may differ in length; an account may stand in one and
   * be absent from the other.
   */
  sections: { title: string; current: ReviewedItem[]; prior: ReviewedItem[] }[];
  /** More is better in all of them. */
  ratios: { name: string; value: number; benchmark: number; description: string }[];
}

export interface WorkingPapers {
  folders: { id: number; folder_name: string | null; company_id: number | null; document_count: number }[];
  /**
   * A paper carries the names of its folder and company but not their ids, so it can be shown but
   * not linked to an entry in `folders`.
   */
  papers: {
    id: number;
    paper_name: string | null;
    folder_name: string | null;
    company_name: string | null;
    uploaded_at: string;
  }[];
}

export interface TaxPlan {
  companyName: string;
  taxEstimates: { taxableIncome: number; estimatedTax: number; totalDeductions: number; effectiveRate: number };
  deductions: { name: string; amount: number }[];
  /**
   * The type promises no fields, so a reader has to narrow it before using one.
   */
  projections: object;
}

export interface AccountantMessage {
  id: number;
  company_id: number;
  company_name: string;
  from_user_id: number;
  from_name: string;
  to_user_id: number | null;
  subject: string | null;
  message_text: string | null;
  /**
   * Always a text, even where `message_text` is null.
   */
  preview: string;
  is_read: boolean;
  sent_at: string;
}

export interface MessageList {
  messages: AccountantMessage[];
  unreadCount: number;
}

export interface AccountantTimeEntry {
  id: number;
  company_id: number | null;
  company_name: string;
  entry_date: string | null;
  /**
   * Hours and rate are texts or null and need converting before any sum.
   */
  hours: string | null;
  description: string | null;
  hourly_rate: string | null;
  /**
   * Three states: the table of hours ticks the box for true only, so null looks the same as false.
   */
  is_billed: boolean | null;
}

export interface TimeSheet {
  timeEntries: AccountantTimeEntry[];
  /**
   * The amount is hours times rate: 1.5 unbilled hours at 90 add 135. Only the average rate may be
   * null.
   */
  summary: { hoursThisWeek: number; unbilledHours: number; unbilledAmount: number; avgRate: number | null };
}
