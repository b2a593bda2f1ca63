// Children in care, what their families owe, and what they have paid, as server and page tell each other of it. Amounts in rows
// are decimals as text; what was worked out from several rows is a number.
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

/**
 * The percentage and the amounts are decimals as text, the minutes and the day are numbers; a form
 * has to convert the first kind.
 */
export interface PsSettings {
  sibling_discount_percent: string;
  registration_fee: string;
  late_pickup_grace_minutes: number;
  late_pickup_fee_per_minute: string;
  /**
   * From 1 to 28; the server refuses 29, so the day exists in February too.
   */
  invoice_due_day: number;
  provider_license_number: string | null;
}

/**
 * `enrolled` is a count that comes with the row and is no field of the form.
 */
export interface Classroom {
  id: number;
  name: string;
  age_group: string | null;
  capacity: number;
  /**
   * Children for one staff member: 3 children at a ratio of 2 need 2 staff.
   */
  ratio_children_per_staff: number;
  staff_assigned: number;
  is_active: boolean;
  enrolled: number;
}

export interface TuitionPlan {
  id: number;
  name: string;
  monthly_amount: string;
  schedule_description: string | null;
  is_active: boolean;
  enrolled: number;
}

/**
 * The keys are the stored values and the texts are for the screen. `ChildStatus` is derived from
 * the keys, so a status added here is in the type at once.
 */
export const childStatuses = { enrolled: 'Enrolled', waitlist: 'Waitlist', withdrawn: 'Withdrawn' } as const;
export type ChildStatus = keyof typeof childStatuses;

/** A row of `ps_children`. */
export interface Child {
  id: number;
  /**
   * A family is a customer, and so is an agency; invoices are made out to customers.
   */
  family_customer_id: number;
  first_name: string;
  last_name: string;
  date_of_birth: string | null;
  /**
   * Null for a child without a room, which the enrollment report counts as `unassigned`.
   */
  classroom_id: number | null;
  tuition_plan_id: number | null;
  /** Goes before the amount of the plan. */
  tuition_override: string | null;
  status: ChildStatus;
  /**
   * Set when a child is put on the waitlist, while its `start_date` stays null until it is
   * enrolled.
   */
  waitlist_date: string | null;
  start_date: string | null;
  withdraw_date: string | null;
  subsidy_agency_customer_id: number | null;
  /**
   * More than zero needs an agency. It is an upper limit: of 900 the agency is billed 720 when the
   * tuition after discount is 720.
   */
  subsidy_monthly_amount: string;
  notes: string | null;
  updated_at: string;
}

/**
 * The names come from the records that the ids point to, hence null where the child has no room,
 * plan or agency.
 */
export interface ListedChild extends Child {
  family_name: string;
  classroom_name: string | null;
  plan_name: string | null;
  monthly_rate: string | null;
  subsidy_agency_name: string | null;
}

export const chargeTypes = {
  late_pickup: 'Late pickup',
  registration: 'Registration',
  activity: 'Activity',
  supply: 'Supplies',
  other: 'Other',
} as const;
export type ChargeType = keyof typeof chargeTypes;

export interface Charge {
  id: number;
  child_id: number;
  charge_date: string;
  charge_type: ChargeType;
  description: string;
  amount: string;
  minutes_late: number | null;
  /** Null until a tuition run has billed it. */
  invoice_id: number | null;
}

export interface ListedCharge extends Charge {
  first_name: string;
  last_name: string;
  family_name: string;
  invoice_number: string | null;
}

/**
 * What one customer is to pay for one month. Lines may be negative, as a discount or the share of
 * an agency is, and `total` is their sum.
 */
export interface PlannedInvoice {
  customer_id: number;
  customer_name: string;
  kind: 'family' | 'subsidy';
  lines: { description: string; amount: number }[];
  total: number;
  already_billed: boolean;
  /** Nothing is owed. */
  skip: boolean;
}

/**
 * The answer to a preview as well as to a real run. A run can partly succeed: an invoice that
 * couldn't be made is listed in `failures` beside those in `created`.
 */
export interface TuitionRun {
  /** '2027-02' */
  month: string;
  label: string;
  preview: boolean;
  status?: 'draft' | 'unpaid';
  invoices: PlannedInvoice[];
  warnings: string[];
  created: { invoice_id: number; invoice_number: string; customer_id: number; customer_name: string; kind: string }[];
  failures: { customer_id: number; customer_name: string; kind: string; error: string }[];
  /**
   * Leaves out what is billed already, so it is 0 when the same month is run again.
   */
  to_create: number;
  total: number;
  reopenedYears: ReopenedYear[];
}

export interface Family {
  customer_id: number;
  customer_name: string;
  email: string | null;
  phone: string | null;
  children: { id: number; name: string; status: ChildStatus }[];
  open_balance: number;
}

/**
 * With 3 children in 2 places, `utilization` is 150 percent and `open_seats` is 0, not -1. A room
 * with no capacity has a `utilization` of null, as there is nothing to divide by.
 */
export interface RoomReport extends Classroom {
  waitlist: number;
  monthly_tuition: number;
  open_seats: number;
  utilization: number | null;
  staff_required: number;
  ratio_ok: boolean;
  over_capacity: boolean;
}

export interface EnrollmentReport {
  rooms: RoomReport[];
  waitlist: ListedChild[];
  unassigned: number;
  totals: { capacity: number; enrolled: number; monthly_tuition: number };
}

/**
 * Days past the due date, and at the end `total`, which is no age but shares the type. An invoice
 * is still `current` on its due day, and 31 days later it is in `d31_60`.
 */
export const agingBuckets = ['current', 'd1_30', 'd31_60', 'd61_90', 'd90_plus', 'total'] as const;
export type Aged = Record<(typeof agingBuckets)[number], number>;

export interface AgingReport {
  as_of: string;
  rows: (Aged & { customer_id: number; customer_name: string; kind: 'family' | 'subsidy' })[];
  totals: Aged;
}

/**
 * `children` is one text with the names separated by commas.
 */
export interface StatementRow {
  customer_id: number;
  customer_name: string;
  email: string | null;
  address: string | null;
  city: string | null;
  state: string | null;
  zip: string | null;
  paid: number;
  children: string | null;
}

export interface TaxStatements {
  year: number;
  rows: StatementRow[];
  total: number;
  provider_ein_missing: boolean;
}
