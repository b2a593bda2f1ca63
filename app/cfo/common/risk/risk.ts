// The risk review as the server answers it.

/** All figures by which the review decides, for whoever explains them. */
export const thresholds = {
  top1Pct: 20,
  top5Pct: 50,
  hhiModerate: 1500,
  hhiHigh: 2500,
  arOver90WarnPct: 10,
  arOver90HighPct: 20,
  topVendorPct: 30,
  singleVendorPct: 90,
  historyMonths: 24,
  minPaidInvoices: 3,
  doubtfulDays: 90,
  windowDaysDefault: 90,
  zScore: 3,
  zScoreHigh: 5,
  vendorMinSample: 6,
  rareMaxPriorUses: 2,
  rareMinHistory: 200,
  maxFlagsPerCheck: 25,
} as const;

export const severities = ['high', 'medium', 'low'] as const;
export type Severity = (typeof severities)[number];

export const checkLabels = {
  duplicate_bill: 'Duplicate bills',
  journal_to_control: 'Journal entries to control accounts',
  vendor_outlier: 'Vendor outliers',
  rare_account: 'Rarely used accounts',
  round_number: 'Round amounts',
  weekend_holiday: 'Weekends and holidays',
  concentration: 'Customer concentration',
  ar_aging: 'Old receivables',
  vendor_reliance: 'Vendor reliance',
} as const;

export type RiskCheck = keyof typeof checkLabels;

export interface RiskFlag {
  /** Stays the same as long as the finding does: dismissals are kept under it. */
  key: string;
  check: RiskCheck;
  severity: Severity;
  title: string;
  explanation: string;
  amount: number;
  date: string | null;
  transaction_id: number | null;
  transaction_type?: string | null;
  account_id?: number;
  document?: FlaggedDocument;
  related?: { transaction_id: number | null; document: FlaggedDocument; date: string }[];
  vendor?: { id: number; name: string | null };
  ai_rank?: number;
  ai_note?: string;
}

export interface FlaggedDocument {
  type: 'bill';
  id: number;
  number: string | null;
}

interface Share {
  amount: number;
  /** Percent; null where there is nothing to have a share of. */
  share: number | null;
}

export interface Party {
  id: number;
  name: string;
}

export interface Concentration {
  total_revenue: number;
  linked_revenue: number;
  unlinked_revenue: number;
  customer_count: number;
  top1: Share & { customer: Party | null };
  top5: Share;
  top10: Share;
  hhi: number | null;
  hhi_band: 'low' | 'moderate' | 'high' | null;
  customers: (Party & { revenue: number; share: number | null })[];
  other_customers: { count: number; revenue: number; share: number | null };
}

export interface ReceivablesRisk {
  total: number;
  /** Without the money that pays no invoice yet. Percentages are parts of it. */
  owed: number;
  over_60: number;
  pct_over_60: number | null;
  over_90: number;
  pct_over_90: number | null;
  /** By the buckets of the aging report. */
  buckets: Record<string, number>;
  overdue_customers: { id: number | null; name: string; amount: number }[];
  /** Each holds the one before it. */
  expected: { next_30: number; next_60: number; next_90: number };
  /** Too long overdue to be expected at all. */
  at_risk: number;
}

export interface VendorReliance {
  total_spend: number;
  vendor_count: number;
  vendors: (Party & { spend: number; share: number | null })[];
  top1: Share & { vendor: Party | null };
  top5: { share: number | null };
  single_vendor_categories: { account: string; vendor: Party; vendor_share: number; spend: number }[];
}

export interface RiskReview {
  asOf: string;
  window: { from: string; to: string; days: number };
  ttm: { from: string; to: string };
  materiality: number;
  thresholds: typeof thresholds;
  hasData: boolean;
  companyAccountingMethod: 'cash' | 'accrual';
  methods: Record<'concentration' | 'aging' | 'expected' | 'vendors' | 'flags', string>;
  concentration: Concentration;
  receivables: ReceivablesRisk;
  vendors: VendorReliance;
  flags: RiskFlag[];
  checks: { key: RiskCheck; label: string; found: number }[];
  checksSkipped: RiskCheck[];
}

export type AiStatus = 'not_requested' | 'skipped' | 'unavailable' | 'ok';

export interface DismissedFlag extends RiskFlag {
  dismissed: { note: string; at: string; by: string | null };
}

/** What is left of the review after the dismissals. */
export interface RiskView extends RiskReview {
  summary: Record<Severity | 'total', number>;
  dismissedCount: number;
  dismissedFlags?: DismissedFlag[];
  alertCount: number;
  ai: { status: AiStatus; ranked?: number };
}
