// The time clock, as the server answers it. The kiosk and the employee's own page build on the same types.
import type { Pagination } from '../../frame/common/pagination.ts';

export type ApprovalStatus = 'pending' | 'auto_approved' | 'approved' | 'rejected';
/** 'cloud': made on the hosted copy of the employee's own page. */
export type PunchSource = 'kiosk' | 'self_punch' | 'app' | 'cloud';

/** What a punch has to carry. */
export interface PunchRules {
  require_photo: boolean;
  require_geo: boolean;
  require_project: boolean;
  require_notes_on_clockout: boolean;
}

/** `GET /api/time-clock/settings`. Where one is null, its default holds. */
export interface ClockSettings {
  require_photo: boolean | null;
  require_geo: boolean | null;
  require_project: boolean | null;
  require_notes_on_clockout: boolean | null;
  ot_threshold_weekly_hours: string | null;
  ot_multiplier: string | null;
  /** 0 is Sunday. */
  workweek_starts_on: number | null;
  auto_approve_under_minutes: number | null;
  pin_lockout_attempts: number | null;
  pin_lockout_minutes: number | null;
  max_shift_hours: string | null;
  updated_at: string;
  /** Of the server, in which days and weeks begin. */
  time_zone: string;
}

/** An open punch, as the person who made it sees it. */
export interface OpenPunch {
  id: number;
  punch_in_at: string;
  project_id: number | null;
  project_name: string | null;
  elapsed_seconds: number;
}

export interface ActivePunch extends OpenPunch {
  employee_id: number;
  first_name: string;
  last_name: string;
  employee_number: string | null;
  /** Only for administrators and managers. */
  punch_in_latitude: number | null;
  punch_in_longitude: number | null;
}

/** `GET /api/time-clock/my-active`: all null for a user who is no active employee of the company. */
export interface MyClock {
  punch: OpenPunch | null;
  employee: { id: number } | null;
  /** The company's rules with the employee's own in their place. */
  settings: PunchRules | null;
}

export interface PunchedIn {
  id: number;
  employee_id: number;
  project_id: number | null;
  punch_in_at: string;
  approval_status: ApprovalStatus;
}

export interface PunchedOut {
  id: number;
  punch_in_at: string;
  punch_out_at: string;
  duration_minutes: number;
  approval_status: ApprovalStatus;
  project_id: number | null;
}

/** A punch without its photo, which `GET /api/time-clock/punches/:id/photo` answers. */
export interface Punch {
  id: number;
  employee_id: number;
  project_id: number | null;
  punch_in_at: string;
  punch_out_at: string | null;
  duration_minutes: number | null;
  approval_status: ApprovalStatus;
  punch_in_source: PunchSource;
  punch_out_source: PunchSource | null;
  /** Positions are for administrators and managers only. */
  punch_in_latitude: number | null;
  punch_in_longitude: number | null;
  punch_in_accuracy_meters: number | null;
  punch_out_latitude: number | null;
  punch_out_longitude: number | null;
  punch_out_notes: string | null;
  manager_note: string | null;
  rejection_reason: string | null;
  approved_by: number | null;
  approved_at: string | null;
  edited_by: number | null;
  edited_at: string | null;
  exported_to_payroll: boolean;
  exported_at: string | null;
  updated_at: string;
}

export interface ListedPunch extends Punch {
  first_name: string;
  last_name: string;
  employee_number: string | null;
  project_name: string | null;
  project_code: string | null;
  has_photo: boolean;
  /** Longer than `max_shift_hours`, open punches included: somebody forgot to clock out. */
  is_too_long: boolean;
  /** Of approved punches. */
  regular_hours: string | null;
  overtime_hours: string | null;
  /** JPEG as Base64, where it was asked for. */
  punch_in_photo?: string | null;
}

/** `GET /api/time-clock/punches`, with `pagination` where `page` or `limit` was asked for. */
export interface PunchList {
  punches: ListedPunch[];
  pagination?: Pagination;
}

export interface Approval {
  punch_id: number;
  time_entry_id: number;
  hours: string;
  regular_hours: string;
  overtime_hours: string;
}

/** `POST /api/time-clock/punches/bulk-approve` */
export interface BulkApproval {
  approved: number;
  errors: { punch_id: unknown; error: string }[];
  results: Approval[];
}

export interface ClockEmployee {
  id: number;
  first_name: string;
  last_name: string;
  employee_number: string | null;
}

/** `GET /api/time-clock/employee-status` */
export interface EmployeeClockStatus extends ClockEmployee {
  employment_type: string | null;
  is_active: boolean;
  has_pin: boolean;
  time_clock_enabled: boolean;
  /** The employee's own rules; null follows the company. Whoever sets a new PIN sends them along. */
  require_photo: boolean | null;
  require_geo: boolean | null;
  pin_last_reset_at: string | null;
  locked_until: string | null;
  has_link: boolean;
}

/** `GET /api/time-clock/kiosk/employees` */
export interface KioskEmployee extends ClockEmployee {
  has_pin: boolean;
  time_clock_enabled: boolean;
  is_clocked_in: boolean;
}

/** What a right PIN earns, at a kiosk as on a link. */
export interface PinProof {
  /** Goes back with the punch, as `pin_token`. */
  pin_token: string;
  expires_in_seconds: number;
  employee: Pick<ClockEmployee, 'id' | 'first_name' | 'last_name'>;
  /** What this employee's punch has to carry. */
  settings: PunchRules;
}

export interface KioskDevice {
  id: number;
  device_name: string;
  location_label: string | null;
  last_seen_at: string | null;
  last_ip: string | null;
  is_active: boolean;
  paired_at: string;
}

/** `POST /api/time-clock/kiosk/pair` */
export interface PairedKiosk {
  device: Pick<KioskDevice, 'id' | 'device_name' | 'location_label' | 'paired_at'>;
  /** Shown this once. */
  device_token: string;
  /** What to open on the tablet. */
  kiosk_url: string;
}

/** `GET /api/time-clock/self-punch/:token/info` */
export interface LinkInfo {
  employee: Pick<ClockEmployee, 'id' | 'first_name' | 'last_name'>;
  active_punch: OpenPunch | null;
  settings: PunchRules;
}

/** `GET /api/employees/:id/time-clock-self-punch-link` */
export interface PunchLink {
  employee_id: number;
  self_punch_token: string | null;
  punch_url?: string;
  created_at?: string;
}

/** `POST /api/employees/:id/time-clock-self-punch-link` */
export interface NewPunchLink {
  employee_id: number;
  self_punch_token: string;
  punch_url: string;
  cloud_registered: boolean;
  cloud_warning: string | null;
}

export type PayrollFormat = 'gusto' | 'adp';

/** `GET /api/time-clock/payroll-files`: files whose hours count as exported, the latest first. */
export interface PayrollFile {
  id: number;
  file_name: string;
  format: PayrollFormat;
  start_date: string;
  end_date: string;
  punch_count: number;
  created_at: string;
  created_by_name: string | null;
}

/** The roles, beside administrators, that run the time clock. */
export const clockManagers: readonly string[] = ['manager'];

export function managesClock(role: string): boolean {
  return role === 'admin' || clockManagers.includes(role);
}
