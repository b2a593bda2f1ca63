// Projects and hours worked for customers, as the server answers them. Hours, rates and amounts are decimals as text.
import type { Pagination } from '../../frame/common/pagination.ts';

export interface Project {
  id: number;
  customer_id: number | null;
  customer_name: string | null;
  name: string;
  code: string | null;
  description: string | null;
  /** 'active', 'cancelled' once it is archived, or whatever else a caller has given it. */
  status: string | null;
  budget_hours: string | null;
  budget_amount: string | null;
  /** What forms offer for a new entry; the server never takes it by itself. */
  hourly_rate: string | null;
  start_date: string | null;
  end_date: string | null;
  color: string | null;
  created_by: number | null;
  created_at: string;
  updated_at: string;
  total_hours: string;
  billable_hours: string;
  total_amount: string;
  entry_count: number;
}

/** `GET /api/projects/:id` */
export interface ProjectDetail extends Project {
  invoiced_amount: string;
  unbilled_hours: string;
  unbilled_amount: string;
}

/** What the time clock offers to choose from. */
export type ProjectChoice = Pick<Project, 'id' | 'name' | 'code'>;

export interface TimeEntry {
  id: number;
  /** Empty for hours of the time clock, which have an employee. */
  user_id: number | null;
  employee_id: number | null;
  customer_id: number | null;
  project_id: number | null;
  matter_id: number | null;
  entry_date: string;
  /** 0 while the timer runs. */
  hours: string;
  description: string | null;
  billable: boolean;
  hourly_rate: string | null;
  total_amount: string | null;
  invoiced: boolean;
  invoice_id: number | null;
  timer_start: string | null;
  timer_end: string | null;
  /** The punch whose approved hours these are. Such an entry changes with its punch only. */
  punch_id: number | null;
  /** 'approved' for hours of the time clock. */
  approval_status: string | null;
  regular_hours: string | null;
  overtime_hours: string | null;
  created_at: string;
  updated_at: string;
}

export interface ListedTimeEntry extends TimeEntry {
  customer_name: string | null;
  /** The user, or the employee whose hours these are. */
  user_name: string | null;
  project_name: string | null;
  project_code: string | null;
}

/** `GET /api/time-entries`, with `pagination` where `page` or `limit` was asked for. */
export interface TimeEntryList {
  timeEntries: ListedTimeEntry[];
  pagination?: Pagination;
}

/** One person's day. */
export interface TimesheetRow {
  entry_date: string;
  user_id: number | null;
  employee_id: number | null;
  username: string | null;
  entry_count: number;
  total_hours: string;
  billable_hours: string;
  total_amount: string | null;
}

export interface ActiveTimer extends TimeEntry {
  customer_name: string | null;
}

/** `POST /api/time-entries/create-invoice` */
export interface BilledHours {
  message: string;
  invoice_id: number;
  invoice_number: string;
}
