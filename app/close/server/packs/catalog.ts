// The reports that a pack may hold, and the packs to begin with.
import { database } from '../../../frame/server/database.ts';
import type { Catalog, CatalogReport, PackTemplate } from '../../common/packs.ts';

/**
 * Holds the reports that a pack may contain and the packs to start from, and adds a company's
 * memorized reports on request. The standard reports are built once at load and indexed by key.
 * Templates name their reports by these keys, and each memorized type maps to one of them, from
 * which it takes its base report and its support for comparatives. So every key in the templates
 * and in that map must exist in the standard list.
 */
const entry = (
  key: string,
  label: string,
  group: string,
  has: { ai?: false; comparatives?: true } = {},
  picker: Partial<CatalogReport> = {},
): CatalogReport => {
  // AI support is on unless it is switched off, comparatives are off unless asked for. An entry
  // with { ai: false } therefore has neither. The picker fields come last and would win over the
  // ones above.
  return {
    key,
    label,
    group,
    supportsAi: has.ai !== false,
    supportsComparatives: has.comparatives === true,
    ...picker,
  };
};
/**
 * Without "as const" the value would widen to boolean, which the parameter's type doesn't accept:
 * it takes only the literal true.
 */
const compared = { comparatives: true } as const;

/**
 * Fingerprints compare some of these keys as well, to decide what a pack has read, so a renamed
 * key has to change there too. The order here is the order in which the catalogue offers the
 * reports.
 */
export const STANDARD_REPORTS: readonly CatalogReport[] = [
  entry('kpi_summary', 'KPI summary', 'Overview'),
  entry('profit_loss', 'Profit and loss', 'Financial statements', compared),
  entry('profit_loss_vs_budget', 'Profit and loss vs budget', 'Financial statements'),
  entry('balance_sheet', 'Balance sheet', 'Financial statements', compared),
  entry('cash_flow_statement', 'Statement of cash flows', 'Financial statements', compared),
  entry('cash_forecast_13wk', '13-week cash forecast', 'Cash'),
  entry('ar_aging_summary', 'Accounts receivable aging summary', 'Receivables and payables'),
  entry('ap_aging_summary', 'Accounts payable aging summary', 'Receivables and payables'),
  entry('scenario_comparison', 'Scenario comparison', 'Cash', {}, { supportsScenarioPicker: true }),
  entry('tax_reserve_summary', 'Tax reserve summary', 'Tax'),
  entry('close_status', 'Month-end close status', 'Close', { ai: false }),
  entry('covenant_status', 'Covenant status', 'Debt and covenants'),
  entry('compliance_certificate', 'Covenant compliance certificate', 'Debt and covenants', { ai: false }),
  entry('debt_schedule', 'Debt schedule', 'Debt and covenants', { ai: false }),
  entry('risk_summary', 'Risk summary', 'Risk and profitability'),
  entry('profitability_by_dimension', 'Profitability by dimension', 'Risk and profitability', compared, {
    supportsDimensionPicker: true,
  }),
];

/**
 * Built from the list at load. If two reports had the same key, the later one would replace the
 * earlier here while both stayed in the list.
 */
export const STANDARD_BY_KEY = new Map(STANDARD_REPORTS.map((report) => [report.key, report]));

/** The memorized reports that can stand in a pack, and as which of its reports they run. */
export const MEMORIZED_TYPES = new Map([
  ['standard:income_statement', 'profit_loss'],
  ['standard:balance_sheet', 'balance_sheet'],
  ['standard:cash_flow', 'cash_flow_statement'],
  ['standard:ar_aging', 'ar_aging_summary'],
  ['standard:ap_aging', 'ap_aging_summary'],
]);

/**
 * Spread first into the defaults of each template, so that whatever follows wins: the quarterly
 * board pack turns commentary_enabled from false to true this way. The spread is shallow, so
 * templates that don't set report_filters share this one empty object, and nobody may change it in
 * place.
 */
const usual = {
  ...{ commentary_enabled: false, ai_enabled: true, ai_review_required: true, schedule_enabled: true },
  ...{ run_time: '08:00', period_offset: 1, report_filters: {} },
};

/**
 * Reports are listed in the order they are to be offered in a new pack. Blank has none, so it also
 * turns the schedule off.
 */
export const TEMPLATES: readonly PackTemplate[] = [
  {
    key: 'monthly_management',
    label: 'Monthly Management',
    description:
      'The month in review for the owner and management team: KPIs, results against budget, financial position, cash flow, the cash outlook and receivables.',
    defaults: {
      ...usual,
      ...{ period_type: 'month', frequency: 'monthly', run_day: 10, comparatives: ['prior_period', 'prior_year'] },
      reports: [
        ...['kpi_summary', 'profit_loss_vs_budget', 'balance_sheet', 'cash_flow_statement'],
        ...['cash_forecast_13wk', 'ar_aging_summary'],
      ],
    },
  },
  {
    key: 'quarterly_board',
    label: 'Quarterly Board',
    description:
      'A board meeting pack: a commentary page, KPIs, the quarter and year to date against the prior year, the balance sheet and cash flow, covenants and a risk summary.',
    defaults: {
      ...usual,
      ...{ period_type: 'quarter', frequency: 'quarterly', run_day: 15, comparatives: ['prior_year'] },
      commentary_enabled: true,
      reports: [
        ...['kpi_summary', 'profit_loss', 'balance_sheet', 'cash_flow_statement', 'covenant_status', 'risk_summary'],
      ],
      report_filters: { profit_loss: { include_ytd: true } },
    },
  },
  {
    key: 'lender_package',
    label: 'Lender Package',
    description:
      'What a bank asks for each quarter: balance sheet, profit and loss, receivables and payables aging, the covenant compliance certificate and the debt schedule.',
    defaults: {
      ...usual,
      ...{
        period_type: 'quarter',
        frequency: 'quarterly',
        run_day: 20,
        comparatives: ['prior_year'],
        ai_enabled: false,
      },
      reports: [
        ...['balance_sheet', 'profit_loss', 'ar_aging_summary', 'ap_aging_summary'],
        ...['compliance_certificate', 'debt_schedule'],
      ],
    },
  },
  {
    key: 'blank',
    label: 'Blank',
    description: 'Start empty and choose every report yourself.',
    defaults: {
      ...usual,
      ...{ period_type: 'month', frequency: 'monthly', run_day: 10, comparatives: [], schedule_enabled: false },
      reports: [],
    },
  },
];

/** Memorized reports of colleagues are offered to nobody else. */
export async function getCatalog(companyId: number, userId: number | null): Promise<Catalog> {
  // Reports without a user are offered to everyone in the company. With a null userId the
  // comparison matches nothing, so only those remain. Types outside the map are left out here,
  // because there would be no base report to run them as.
  const { rows } = await database.query<{ id: number; name: string; report_type: string }>(
    `SELECT id, name, report_type FROM memorized_reports
     WHERE company_id = $1 AND report_type = ANY ($3) AND (user_id IS NULL OR user_id = $2) ORDER BY display_order, name, id`,
    [companyId, userId, [...MEMORIZED_TYPES.keys()]],
  );
  const memorized = rows.map(({ id, name, report_type }): CatalogReport => {
    // Can't be missing, since the query asked only for types that are keys of this map.
    const baseReport = MEMORIZED_TYPES.get(report_type)!;
    // Follows the base: a memorized income statement runs as profit_loss and can be compared, a
    // memorized receivables aging can't.
    const { supportsComparatives } = STANDARD_BY_KEY.get(baseReport)!;
    const group = 'Memorized reports';
    // The prefix keeps database ids apart from the standard keys: row 12 becomes "memorized:12".
    return { key: `memorized:${id}`, label: name, group, supportsAi: true, supportsComparatives, baseReport };
  });
  // New arrays on each call, so a caller may sort or extend them without touching the constants.
  // The entries inside are still the shared ones.
  return { reports: [...STANDARD_REPORTS, ...memorized], templates: [...TEMPLATES] };
}
