// Problem reports, as pages send them and as the back office shows them.

/** In the order in which they are worked on. */
export const reportStatuses = {
  new: 'New',
  in_progress: 'In Progress',
  awaiting_info: 'Awaiting Info',
  resolved: 'Resolved',
  closed: 'Closed',
} as const;

/** The most urgent first. */
export const reportSeverities = ['critical', 'high', 'normal', 'low'] as const;

/** Of an attached picture, in bytes. */
export const largestPicture = 5 * 1024 * 1024;

/** What somebody sends. */
export interface SentReport {
  contact_email: string;
  contact_name: string;
  subject: string;
  description: string;
  severity: string;
  category: string;
  app_version: string;
  os_info?: string;
  steps_to_reproduce?: string;
  expected_behavior?: string;
  actual_behavior?: string;
  console_logs?: string;
  /** The picture's file as a data address. */
  screenshot_data?: string;
}

/** What the back office reads. */
export interface StoredReport {
  id: number;
  contact_email: string;
  contact_name: string | null;
  subject: string;
  description: string;
  severity: string | null;
  category: string | null;
  app_version: string | null;
  os_info: string | null;
  steps_to_reproduce: string | null;
  expected_behavior: string | null;
  actual_behavior: string | null;
  /** Where the back office reads the attached picture. */
  screenshot_url: string | null;
  status: string;
  admin_notes: string | null;
  response_sent: boolean;
  resolved_at: string | null;
  created_at: string;
  updated_at: string;
  report_type: string | null;
  occurrence_count: number | null;
  last_occurred_at: string | null;
  console_logs: string | null;
  stack_trace: string | null;
  url_path: string | null;
  user_agent: string | null;
}

export interface ReportCounts {
  total: number;
  new_count: number;
  in_progress_count: number;
  awaiting_info_count: number;
  resolved_count: number;
  closed_count: number;
  critical_count: number;
  high_count: number;
  last_24h_count: number;
  last_7d_count: number;
}
