// Appointments: what server and pages agree on. Times of day are 'HH:MM', a day's end is '24:00'.

export const appointmentStatuses = [
  'scheduled',
  'confirmed',
  'in_progress',
  'completed',
  'cancelled',
  'no_show',
  'invoiced',
] as const;
export type AppointmentStatus = (typeof appointmentStatuses)[number];

/** What may follow. Nothing leads out of the last three. */
export const nextStatuses: Readonly<Record<AppointmentStatus, readonly AppointmentStatus[]>> = {
  scheduled: ['confirmed', 'cancelled', 'no_show'],
  confirmed: ['in_progress', 'cancelled', 'no_show'],
  in_progress: ['completed', 'cancelled'],
  completed: ['invoiced'],
  cancelled: [],
  no_show: [],
  invoiced: [],
};

/** Whoever calls one off frees its time. */
export const holdsNoTime = (status: AppointmentStatus): boolean => status === 'cancelled' || status === 'no_show';

export const paymentModes = ['pay_later', 'card_on_file', 'prepaid'] as const;
export type PaymentMode = (typeof paymentModes)[number];

export interface Appointment {
  id: number;
  customer_id: number | null;
  product_id: number | null;
  assigned_user_id: number | null;
  appointment_date: string;
  start_time: string;
  /** Empty for one whose time was taken when it arrived: it is in nobody's way. */
  end_time: string | null;
  duration_minutes: number;
  title: string | null;
  description: string | null;
  location: string | null;
  notes: string | null;
  internal_notes: string | null;
  /** What was agreed, after any discount. */
  price: string | null;
  currency_code: string;
  color: string;
  status: AppointmentStatus;
  payment_mode: PaymentMode;
  payment_status: 'pending' | 'paid' | 'refunded' | 'waived';
  discount_type: 'military' | 'senior' | null;
  discount_percent: string;
  discount_amount: string;
  invoice_id: number | null;
  updated_at: string;
}

export interface ListedAppointment extends Appointment {
  customer_name: string | null;
  customer_email: string | null;
  customer_phone: string | null;
  service_name: string | null;
  assigned_user_name: string | null;
  invoice_number?: string | null;
}

export interface BusinessDay {
  /** 0 is Sunday. */
  day_of_week: number;
  is_open: boolean;
  open_time: string;
  close_time: string;
  break_start: string | null;
  break_end: string | null;
}

export interface BlockedTime {
  id: number;
  title: string;
  blocked_date: string;
  start_time: string | null;
  end_time: string | null;
  notes: string | null;
}

export interface DovariSettings {
  read_only: boolean;
  read_only_reason: string | null;
  auto_invoice_on_complete: boolean;
  allow_public_booking: boolean;
  public_booking_token: string | null;
  booking_page_title: string | null;
  booking_page_description: string | null;
  booking_page_color: string | null;
  default_location: string | null;
  slot_duration_minutes: number;
  buffer_minutes: number;
  max_daily_appointments: number;
  default_payment_mode: PaymentMode;
  default_reminder_hours: number;
  military_discount_enabled: boolean;
  military_discount_percent: string;
  senior_discount_enabled: boolean;
  senior_discount_percent: string;
}

/** How many months a cycle of a plan has. */
export const monthsOfCycle = { monthly: 1, quarterly: 3, annual: 12 } as const;

export interface ServicePlan {
  id: number;
  plan_name: string;
  description: string | null;
  price: string | null;
  billing_cycle: 'monthly' | 'quarterly' | 'annual';
  max_bookings_per_month: number | null;
  is_active: boolean;
}

export interface Enrolment {
  id: number;
  customer_id: number;
  customer_name: string;
  plan_name: string;
  status: string;
  period_start: string | null;
  period_end: string | null;
  max_bookings_per_month: number | null;
  billing_cycle: ServicePlan['billing_cycle'] | null;
  actual_bookings_used: number;
}

export interface BookableService {
  id: number;
  name: string;
  description: string | null;
  unit_price: string;
  default_duration_minutes: number;
}

/** What the booking page shows of the company. */
export interface BookingPage {
  company_name: string;
  branding: {
    company_name: string | null;
    brand_color: string;
    accent_color: string;
    logo: string | null;
    email: string | null;
    phone: string | null;
  } | null;
  page_title: string;
  page_description: string;
  page_color: string;
  default_location: string;
  slot_duration: number;
  /** Of all times here, wherever somebody books from. */
  time_zone: string;
  services: BookableService[];
  business_hours: Pick<BusinessDay, 'day_of_week' | 'is_open' | 'open_time' | 'close_time'>[];
}

/** How far ahead people may book by themselves. */
export const bookableDays = 90;

/** Minutes after midnight; null for what is no time. A time may carry seconds. */
export function minutesOf(time: string | null | undefined): number | null {
  const [, hours, minutes] = /^(\d{1,2}):(\d\d)(?::\d\d)?$/.exec(time ?? '') ?? [];
  const total = Number(hours) * 60 + Number(minutes);
  return Number(minutes) < 60 && total <= 1440 ? total : null;
}

export function timeOf(minutes: number): string {
  return `${String(Math.floor(minutes / 60)).padStart(2, '0')}:${String(minutes % 60).padStart(2, '0')}`;
}

/** '9:30 AM' for '09:30'. */
export function formatTime(time: string | null | undefined): string {
  const minutes = minutesOf(time);
  if (minutes === null) return '';
  const hour = Math.floor(minutes / 60);
  return `${hour % 12 || 12}:${String(minutes % 60).padStart(2, '0')} ${hour % 24 < 12 ? 'AM' : 'PM'}`;
}

interface Span {
  start: number;
  end: number;
}

/** A company's day, as far as it decides when somebody may come. */
export interface BookableDay {
  hours: Pick<BusinessDay, 'is_open' | 'open_time' | 'close_time' | 'break_start' | 'break_end'> | undefined;
  /** Breaks of the calendar; without times it is the whole day. */
  blocked: readonly Pick<BlockedTime, 'start_time' | 'end_time'>[];
  /** Those that are neither cancelled nor missed. */
  appointments: readonly { start_time: string; end_time: string | null }[];
  /** On the day itself, what has begun is over: the minutes after midnight. */
  earliest?: number;
}

export type BookingRules = Pick<DovariSettings, 'slot_duration_minutes' | 'buffer_minutes' | 'max_daily_appointments'>;

/** When a service of that length may begin. */
export function freeTimesOf(day: BookableDay, rules: BookingRules, duration: number): string[] {
  const { hours, appointments, earliest = 0 } = day;
  const [open, close] = [minutesOf(hours?.open_time), minutesOf(hours?.close_time)];
  if (!hours?.is_open || open === null || close === null) return [];
  if (appointments.length >= rules.max_daily_appointments) return [];
  const closed = closedSpans(day);
  const taken = appointments.flatMap(({ start_time, end_time }) => {
    const [start, end] = [minutesOf(start_time), minutesOf(end_time)];
    if (start === null || end === null) return [];
    return [{ start: start - rules.buffer_minutes, end: end + rules.buffer_minutes }];
  });
  const times: string[] = [];
  for (let start = open; start + duration <= close; start += Math.max(rules.slot_duration_minutes, 5)) {
    const meets = (span: Span) => span.start < start + duration && span.end > start;
    if (start >= earliest && !closed.some(meets) && !taken.some(meets)) times.push(timeOf(start));
  }
  return times;
}

/** The break of the day, and what is blocked of it. */
export function closedSpans({ hours, blocked }: Pick<BookableDay, 'hours' | 'blocked'>): Span[] {
  const pause = [minutesOf(hours?.break_start), minutesOf(hours?.break_end)];
  const spans = blocked.map((each) => ({
    start: minutesOf(each.start_time) ?? 0,
    end: minutesOf(each.end_time) ?? 1440,
  }));
  if (pause[0] === null || pause[1] === null) return spans;
  return [{ start: pause[0]!, end: pause[1]! }, ...spans];
}
