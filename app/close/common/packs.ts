// Board packs: the reports that a company presents every period, and the editions that were made of them.
import type { Comparison, Dimension } from '../../cfo/common/profitability/profitability.ts';
import type { DocumentPage, FigureChange } from '../../reports/common/board-packs/boardroom-render.ts';

export const periodTypes = ['month', 'quarter', 'year', 'custom'] as const;
export const frequencies = ['weekly', 'monthly', 'quarterly', 'yearly'] as const;

type PeriodType = (typeof periodTypes)[number];
export type Frequency = (typeof frequencies)[number];

/** What somebody has chosen for one report of a pack. */
export interface EntryFilters {
  classId?: number;
  locationId?: number;
  budgetId?: number;
  accountingMethod?: 'cash' | 'accrual';
  include_ytd?: true;
  tracking_filters?: { dimension_id: number; value_id: number }[];
  sales_rep_ids?: number[];
  /** None stands for all that are saved. */
  scenario_ids?: number[];
  dimension?: Dimension;
}

export interface PackEntry {
  /** Of the catalogue, or 'memorized:42'. */
  key: string;
  filters: EntryFilters;
  /** Only where nobody wants insights on this one. */
  ai?: false;
}

export interface Branding {
  title: string;
  confidentiality_line: string;
  show_logo: boolean;
}

export interface PackSettings {
  name: string;
  template: string;
  period_type: PeriodType;
  custom_start: string | null;
  custom_end: string | null;
  comparatives: Comparison[];
  schedule_enabled: boolean;
  frequency: Frequency;
  /** A weekday from Monday, 1, for weekly packs; else a day of the month. */
  run_day: number;
  /** 'HH:MM' */
  run_time: string;
  /** 0 is the period to date, 1 the one that has just ended. */
  period_offset: number;
  reports: PackEntry[];
  ai_enabled: boolean;
  ai_review_required: boolean;
  commentary_enabled: boolean;
  branding: Branding;
}

export interface LatestRevision {
  edition_id: number;
  revision_id: number;
  revision_no: number;
  period_start: string;
  period_end: string;
  as_of_date: string;
  generated_at: string;
  /** The books have changed since. */
  stale: boolean;
  /** They were closed, and changed all the same. */
  closed_period_changed: boolean;
  ai_review_pending: boolean;
}

export interface Pack extends PackSettings {
  id: number;
  created_at: string;
  updated_at: string;
  /** Local time, as text. */
  next_run_at: string | null;
  last_run_at: string | null;
  last_run_status: 'success' | 'skipped' | 'failed' | null;
  last_run_error: string | null;
  latest: LatestRevision | null;
}

export interface CatalogReport {
  key: string;
  label: string;
  group: string;
  supportsAi: boolean;
  supportsComparatives: boolean;
  supportsScenarioPicker?: true;
  supportsDimensionPicker?: true;
  /** The report that a memorized one runs as. */
  baseReport?: string;
}

export interface PackTemplate {
  key: string;
  label: string;
  description: string;
  defaults: Pick<
    PackSettings,
    | 'period_type'
    | 'frequency'
    | 'commentary_enabled'
    | 'ai_enabled'
    | 'comparatives'
    | 'ai_review_required'
    | 'schedule_enabled'
    | 'run_day'
    | 'run_time'
    | 'period_offset'
  > & { reports: string[]; report_filters: Record<string, EntryFilters> };
}

export interface Catalog {
  reports: CatalogReport[];
  templates: PackTemplate[];
}

export const insightStatuses = ['draft', 'approved', 'deleted'] as const;
export type InsightStatus = (typeof insightStatuses)[number];

export interface Insight {
  id: string;
  report_key: string;
  text: string;
  status: InsightStatus;
  /** What the revision before said of the same. */
  previous_text: string | null;
}

export interface Revision {
  id: number;
  edition_id: number;
  pack_id: number;
  pack_name: string;
  revision_no: number;
  period_start: string;
  period_end: string;
  as_of_date: string;
  generated_at: string;
  generated_by_name: string | null;
  /** The pages, to be shown in a frame. */
  html: string;
  figures: Record<string, { label: string; value: number | null; unit: string; order: number }>;
  change_summary: FigureChange[];
  ai_insights: Insight[];
  ai_reviewed_at: string | null;
  commentary: string;
  stale: boolean;
  closed_period_changed: boolean;
  warnings: string[];
  period_closed: boolean;
  period_label: string;
  sections: DocumentPage[];
  reports: { key: string; label: string }[];
}

export interface Edition {
  id: number;
  period_start: string;
  period_end: string;
  as_of_date: string;
  latest_revision: number;
  period_label: string;
  revisions: {
    id: number;
    revision_no: number;
    generated_at: string;
    generated_by_name: string | null;
    stale: boolean;
  }[];
}

export interface Notice {
  id: number;
  pack_id: number | null;
  edition_id: number | null;
  kind: 'generated' | 'caught_up' | 'failed' | 'review_needed';
  message: string;
  created_at: string;
  read_at: string | null;
  pack_name: string | null;
}

export const staleWarning = 'Data has changed since this pack was generated.';

/** The last month of the fiscal year, of 'MM-DD' or a whole date. */
export function fiscalEndMonth(fiscalYearEnd: string | null | undefined): number {
  const text = (fiscalYearEnd ?? '').trim();
  const month = Number.parseInt(text.length >= 10 ? text.slice(5, 7) : text, 10);
  return month >= 1 && month <= 12 ? month : 12;
}
