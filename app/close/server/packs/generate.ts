// Makes a revision of a pack: its reports from one state of the books, frozen as tables, and what moved since the one before.

import type { JudgedOverview, KpiTarget } from '../../../cfo/common/kpis/kpis.ts';
import type { BuilderEnvironment } from '../../../cfo/server/board-reports/board-report.ts';
import { boardReports } from '../../../cfo/server/board-reports/board-reports.ts';
import { applyTargets, getTargets } from '../../../cfo/server/kpis/kpi-targets.ts';
import { readKpis } from '../../../cfo/server/kpis/kpis.ts';
import { boardroomAiComplete, type ReportSources } from '../../../cfo/server/report-sources.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { findAnswer, saveOnce } from '../../../frame/server/request-keys.ts';
import {
  type FigureChange,
  type PackSection,
  renderDocument,
} from '../../../reports/common/board-packs/boardroom-render.ts';
import type { BoardReport, ReportFigure } from '../../../reports/common/board-packs/table-model.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { readReportCompany } from '../../../reports/server/engine/report-scope.ts';
import { reportSnapshot } from '../../../reports/server/engine/report-snapshot.ts';
import type { EntryFilters, Revision } from '../../common/packs.ts';
import { buildAging, buildForecast, buildKpiSummary, buildProfitLossVsBudget } from '../builders/key-reports.ts';
import { type BuildPackReport, hasFilters } from '../builders/report-filters.ts';
import { buildBalanceSheet, buildCashFlow, buildProfitLoss } from '../builders/statements.ts';
import { buildCloseStatusReport } from '../month-end/close-summary.ts';
import { MEMORIZED_TYPES, STANDARD_BY_KEY } from './catalog.ts';
import { computeFingerprint, type PackDays } from './fingerprint.ts';
import { type AskModel, draftInsights, generateInsights } from './insights.ts';
import { sanitizeFilters } from './pack-fields.ts';
import { defaultPeriod, loadPackRow, memorizedIdOf, type PackRow, packFromRow } from './packs.ts';
import { docInputFor, getRevision, loadRevisionRow, type PackSnapshot, type RevisionRow } from './revisions.ts';
import { inTurns } from './turns.ts';

/**
 * The entries written out here come after the spread, so they win over an entry of `boardReports`
 * with the same key. `buildOne` looks a report up by its `base`; `kpi_summary` is answered there
 * before the lookup.
 */
const packReports: Record<string, BuildPackReport> = {
  ...boardReports,
  profit_loss: buildProfitLoss,
  profit_loss_vs_budget: buildProfitLossVsBudget,
  balance_sheet: buildBalanceSheet,
  cash_flow_statement: buildCashFlow,
  cash_forecast_13wk: buildForecast,
  ar_aging_summary: buildAging('ar'),
  ap_aging_summary: buildAging('ap'),
  close_status: buildCloseStatusReport,
};

/**
 * One run's surroundings: who asks, where the reports read from, and whom to tell. `isFirstOnly`
 * is tested late, under the edition's lock, so a run that loses has built its reports and perhaps
 * asked the model, but stores no revision.
 */
export interface PackContext extends Author {
  sources: ReportSources;
  /**
   * Left out, `produceRevision` uses `boardroomAiComplete`.
   */
  ask?: AskModel;
  /** Hears of the new revision, after its commit. */
  onCreated(companyId: number, revisionId: number): unknown;
  /** Adds nothing to an edition that somebody has made meanwhile. */
  isFirstOnly?: true;
}

/** What a run that was to be the first finds instead. */
export class EditionExists extends Error {}

export interface Generated {
  editionId: number;
  revisionId: number;
}

/**
 * `id` is spread last, so an `id` in the body cannot replace the pack's. The merged object is what
 * `findAnswer` and `saveOnce` use to recognise a repeated request.
 */
export async function generate(context: PackContext, packId: number, body: unknown): Promise<Generated> {
  const pack = await loadPackRow(database, context.companyId, packId);
  return produceRevision(context, pack, readDays(pack, fieldsOf(body)), { ...fieldsOf(body), id: packId });
}

/**
 * Settles the three days of a run and refuses a bad set before any report is built. With no days
 * given, the pack's default period counts and `asOf` falls on its last day.
 */
function readDays(pack: PackRow, { periodStart, periodEnd, asOf }: Record<string, unknown>): PackDays {
  const [hasStart, hasEnd] = [!isEmptyField(periodStart), !isEmptyField(periodEnd)];
  // One day alone is refused, since pairing it with half of the default period would make a period
  // nobody asked for.
  if (hasStart !== hasEnd) throw badRequest('Pass both periodStart and periodEnd, or neither');
  const given = hasStart ? { start: periodStart, end: periodEnd } : defaultPeriod(pack);
  const { start, end } = given;
  // The default period passes through the same checks as a given one.
  if (!isCalendarDate(start) || !isCalendarDate(end))
    throw badRequest('periodStart and periodEnd must be YYYY-MM-DD dates');
  // Days in YYYY-MM-DD form sort as text in calendar order, so plain comparison is enough here and
  // for `asOf`.
  if (start > end) throw badRequest('periodStart must be on or before periodEnd');
  const day = isEmptyField(asOf) ? end : asOf;
  if (!isCalendarDate(day)) throw badRequest('asOf must be a YYYY-MM-DD date');
  // Only the start bounds `asOf`. A March pack may be drawn up as of a day in April, but not as of
  // one in February.
  if (day < start) throw badRequest('asOf must be on or after the start of the period');
  return { periodStart: start, periodEnd: end, asOf: day };
}

/**
 * `latest_revision` is the number of the newest revision, and the next one takes that plus one.
 * `as_of_date` is the day used by the latest run, not a fixed part of the edition: pack and period
 * alone identify it.
 */
interface EditionRow {
  id: number;
  pack_id: number;
  period_start: string;
  period_end: string;
  as_of_date: string;
  latest_revision: number;
  created_at: string;
}

/**
 * The company is part of the condition, so another company's edition gets the same "not found" as
 * one that doesn't exist.
 */
export async function readEdition(companyId: number, editionId: number): Promise<EditionRow> {
  const { rows } = await database.query<EditionRow>(
    `SELECT id, pack_id, period_start, period_end, as_of_date, latest_revision, created_at
     FROM board_pack_editions WHERE company_id = $1 AND id = $2`,
    [companyId, editionId],
  );
  if (!rows[0]) throw notFound('Edition not found');
  return rows[0];
}

/** The next revision, for the same days. */
export async function refreshEdition(context: PackContext, editionId: number, body: unknown): Promise<Revision> {
  // The days come from the stored edition, not from the body. Because pack and period are
  // unchanged, `holdEdition` finds this same row again and the result becomes its next revision.
  const edition = await readEdition(context.companyId, editionId);
  const pack = await loadPackRow(database, context.companyId, edition.pack_id);
  const days = { periodStart: edition.period_start, periodEnd: edition.period_end, asOf: edition.as_of_date };
  const { revisionId } = await produceRevision(context, pack, days, { ...fieldsOf(body), edition_id: editionId });
  return getRevision(context.companyId, revisionId, { isNew: true });
}

/**
 * Created once for the module, so runs of different packs and companies share the same turns. Only
 * the building of reports goes through it; the model call and the saving happen outside.
 */
const making = inTurns(2);

/** The books are read first, then the language model is asked, and the transaction that stores it all is short. */
export async function produceRevision(
  context: PackContext,
  pack: PackRow,
  days: PackDays,
  request: object,
): Promise<Generated> {
  const { companyId, userId, actor } = context;
  // A request that already has an answer ends here, before reports are built or the model is
  // asked. The shape read here must match what the `saveOnce` callback returns below.
  const earlier = await findAnswer<{ id: number; editionId: number }>(companyId, request);
  if (earlier) return { editionId: earlier.editionId, revisionId: earlier.id };
  const targets = await getTargets(companyId);
  const made = await making(() => reportSnapshot((client) => makeReports(client, context, pack, days, targets)));
  const { sections, figures, fingerprint, annotated, company } = made;
  const period = periodLabel(days.periodStart, days.periodEnd);
  // A failed model call doesn't stop the run: it comes back as an empty list with a warning. The
  // call may take up to a minute, so it has to finish before the transaction that locks the
  // edition begins.
  const drafted = pack.ai_enabled
    ? await generateInsights(context.ask ?? boardroomAiComplete, company, period, annotated)
    : { insights: [], warning: null };
  const warnings = [...made.warnings, ...(drafted.warning ? [drafted.warning] : [])];
  // Order matters inside: lock the edition, read its latest revision, insert the new one, raise
  // the number, then render from the stored row.
  const generated = await saveOnce(companyId, request, async (client) => {
    const edition = await holdEdition(client, pack, days);
    // Tested under the row lock, so two first-only runs cannot both pass: the second waits in
    // `holdEdition` and then finds the number above 0.
    if (context.isFirstOnly && edition.latest_revision > 0) throw new EditionExists();
    const before = await loadLatest(client, edition);
    // The values follow the placeholders in groups: 1 to 7, then figures, changes, sections and
    // warnings as 8 to 11, the notes and whether there are any as 12 and 13, and the pack's
    // snapshot as 14. Without notes there is nothing to review, so `ai_reviewed_at` is set at
    // once; with notes it stays NULL until none is a draft.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO board_pack_revisions (company_id, pack_id, edition_id, revision_no, as_of_date, generated_by, data_fingerprint,
         figures, change_summary, sections, warnings, ai_insights, ai_reviewed_at, pack_snapshot)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, CASE WHEN $13 THEN NULL ELSE now() END, $14) RETURNING id`,
      [
        ...[
          companyId,
          pack.id,
          edition.id,
          edition.latest_revision + 1,
          days.asOf,
          userId,
          JSON.stringify(fingerprint),
        ],
        ...[figures, changeSummary(before?.figures, figures), sections, warnings].map((value) => JSON.stringify(value)),
        ...[JSON.stringify(draftInsights(drafted.insights, before?.ai_insights ?? [])), drafted.insights.length > 0],
        JSON.stringify(snapshotOf(pack)),
      ],
    );
    const revisionId = rows[0]!.id;
    // Raised in the same transaction as the insert, so the number and the newest row agree. The
    // as-of day moves along, and a later refresh takes it from here.
    await client.query(
      'UPDATE board_pack_editions SET latest_revision = latest_revision + 1, as_of_date = $2 WHERE id = $1',
      [edition.id, days.asOf],
    );
    // Rendering works from the stored row, which is why the HTML follows in a second update. The
    // row must be read through this `client`, because other connections cannot see it before the
    // commit.
    const input = await docInputFor(client, await loadRevisionRow(client, companyId, revisionId));
    await client.query('UPDATE board_pack_revisions SET snapshot_html = $2 WHERE id = $1', [
      revisionId,
      renderDocument(input),
    ]);
    // `edition` still holds the number from before the update: with 2 in it, the row was stored as
    // revision 3 and the summary says 3.
    const summary = `${pack.name} generated for ${period}, revision ${edition.latest_revision + 1}`;
    auditChange(client, companyId, actor, 'board pack revision', revisionId, 'create', summary);
    // Told only after the commit, when a listener that looks the revision up can find it.
    client.afterCommit(() => context.onCreated(companyId, revisionId));
    return { id: revisionId, editionId: edition.id };
  });
  return { editionId: generated.editionId, revisionId: generated.id };
}

/**
 * Picks just these three columns, as the pack has them at the time of this run.
 */
const snapshotOf = ({ name, branding, commentary_enabled }: PackRow): PackSnapshot => {
  return { name, branding, commentary_enabled };
};

/** Whoever else makes one for the same days waits here, and gets the next number. */
async function holdEdition(client: Transaction, pack: PackRow, { periodStart, periodEnd, asOf }: PackDays) {
  const edition = [pack.id, periodStart, periodEnd];
  // Selecting from `board_packs` makes a deleted pack insert nothing instead of failing on a
  // missing reference. An existing edition is left as it is, its as-of day included, until
  // `produceRevision` updates it.
  await client.query(
    `INSERT INTO board_pack_editions (company_id, pack_id, period_start, period_end, as_of_date)
     SELECT company_id, id, $2, $3, $4 FROM board_packs WHERE id = $1
     ON CONFLICT (pack_id, period_start, period_end) DO NOTHING`,
    [...edition, asOf],
  );
  // The insert returns nothing for an edition that was there already, so a second query is needed
  // to read and lock it. This lock holds back other runs until the transaction ends, yet lets
  // foreign-key checks against the row go on.
  const { rows } = await client.query<{ id: number; latest_revision: number }>(
    `SELECT id, latest_revision FROM board_pack_editions
     WHERE pack_id = $1 AND period_start = $2 AND period_end = $3 FOR NO KEY UPDATE`,
    edition,
  );
  // Deleted while its reports were being made.
  if (!rows[0]) throw notFound('Pack not found');
  return rows[0];
}

/**
 * Undefined when the edition has no revision yet; `changeSummary` then lists no changes and the
 * notes get no earlier text.
 */
async function loadLatest(client: Runner, { id, latest_revision }: { id: number; latest_revision: number }) {
  const { rows } = await client.query<Pick<RevisionRow, 'figures' | 'ai_insights'>>(
    'SELECT figures, ai_insights FROM board_pack_revisions WHERE edition_id = $1 AND revision_no = $2',
    [id, latest_revision],
  );
  return rows[0];
}

/**
 * `key` names the entry in the pack and prefixes its figures, while `base` picks the builder. They
 * are equal for a standard report and differ for a memorized one, so two memorized reports of one
 * type keep separate figures.
 */
interface PackItem {
  key: string;
  base: string;
  label: string;
  filters: EntryFilters;
  hasAi: boolean;
  isMemorized: boolean;
}

/**
 * Runs inside `reportSnapshot`. `sections` and `items` stay in step, one section for each item in
 * the same order, which the choice of `annotated` by index depends on.
 */
async function makeReports(
  client: Runner,
  { sources }: PackContext,
  pack: PackRow,
  days: PackDays,
  targets: readonly KpiTarget[],
) {
  const { company_id: companyId } = pack;
  const { items, warnings } = await resolveReportList(client, pack);
  // Read once and used for both the KPI summary and the headline figures, so the two agree within
  // a revision.
  const kpis = applyTargets(await readKpis(companyId, days.asOf), targets);
  const env = { companyId, ...days, comparatives: pack.comparatives, sources };
  const sections: PackSection[] = [];
  const ofReports: ReportFigure[] = [];
  const ofCompany = new Map<string, ReportFigure[]>();
  for (const item of items) {
    const report = await buildOne(item, env, kpis);
    sections.push({ key: item.key, label: item.label, model: report.model });
    ofReports.push(...report.figures);
    // A filtered report covers only part of the company, so its figures must not stand in for the
    // headline sums.
    if (!hasFilters(item.filters)) ofCompany.set(item.key, report.figures);
    warnings.push(...report.warnings);
  }
  const figures = [...(await headlineFigures(env, kpis, ofCompany)), ...ofReports];
  const { rows } = await client.query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  const asked = items.map(({ base, filters }) => ({ base, budgetId: filters.budgetId }));
  const { basis } = await readReportCompany(client, companyId);
  // One is enough: a company on accrual whose pack holds a single report on cash counts as being
  // on cash basis for the fingerprint.
  const isOnCashBasis = [basis, ...items.map(({ filters }) => filters.accountingMethod)].includes('cash');
  // `order` records each figure's place in the list, headline figures first, because
  // `changeSummary` sorts by it instead of relying on the key order of a stored object.
  return {
    ...{ sections, warnings, company: rows[0]!.name },
    figures: Object.fromEntries(figures.map(({ key, ...figure }, order) => [key, { ...figure, order }])),
    fingerprint: await computeFingerprint(client, companyId, days, asked, isOnCashBasis),
    annotated: sections.filter((_, index) => items[index]!.hasAi),
  };
}

/** A report that is no more is left out. What a memorized one has chosen holds where the pack chooses nothing else. */
async function resolveReportList(client: Runner, row: PackRow): Promise<{ items: PackItem[]; warnings: string[] }> {
  const { reports } = packFromRow(row);
  // Standard keys have no memorized id and drop out of the list through the empty array.
  const { rows: memorized } = await client.query<{ id: number; name: string; report_type: string; config: any }>(
    'SELECT id, name, report_type, config FROM memorized_reports WHERE company_id = $1 AND id = ANY ($2)',
    [row.company_id, reports.flatMap(({ key }) => memorizedIdOf(key) ?? [])],
  );
  const warnings: string[] = [];
  const items = reports.flatMap(({ key, filters, ai }): PackItem[] => {
    // A missing `ai` counts as yes; only an explicit `false` turns the notes off.
    const wantsAi = ai !== false;
    const id = memorizedIdOf(key);
    if (id === null) {
      const report = STANDARD_BY_KEY.get(key);
      if (!report) return [];
      const { label, supportsAi } = report;
      return [{ key, base: key, label, filters, hasAi: wantsAi && supportsAi, isMemorized: false }];
    }
    const report = memorized.find((each) => each.id === id);
    // Undefined both when the memorized report is gone and when its type has no builder assigned,
    // so one warning covers the two cases.
    const base = report && MEMORIZED_TYPES.get(report.report_type);
    if (!base) {
      warnings.push(
        `A memorized report in this pack (${key}) no longer exists or cannot be rendered, so it was left out.`,
      );
      return [];
    }
    const { accountingMethod, classId, locationId, trackingFilters, salesRepId, salesRepIds } = fieldsOf(report.config);
    const own = { accountingMethod, classId, locationId, tracking_filters: trackingFilters };
    // A single `salesRepId` takes precedence over the list: 7 beside [8, 9] gives [7].
    const chosen = sanitizeFilters({ ...own, sales_rep_ids: isEmptyField(salesRepId) ? salesRepIds : [salesRepId] });
    // The pack's filters are spread last and win one by one. If the memorized report has cash and
    // a class, and the pack sets only accrual, the result is accrual with that class.
    return [{ key, base, label: report.name, filters: { ...chosen, ...filters }, hasAi: wantsAi, isMemorized: true }];
  });
  return { items, warnings };
}

/**
 * What is the same for each report of a run. The three omitted fields are added per report, in
 * `buildOne` and `headlineFigures`.
 */
type PlainEnvironment = Omit<BuilderEnvironment, 'reportLabel' | 'figPrefix' | 'labelSuffix'>;

function buildOne(item: PackItem, env: PlainEnvironment, kpis: JudgedOverview): Promise<BoardReport> | BoardReport {
  const { key, base, label, filters, isMemorized } = item;
  // A memorized report always carries its name, such as " (North region)"; a standard one gets a
  // suffix only when filtered, as in " (Balance sheet, filtered)".
  const labelSuffix = isMemorized ? ` (${label})` : hasFilters(filters) ? ` (${label}, filtered)` : '';
  if (base === 'kpi_summary') return buildKpiSummary(label, kpis);
  const build = packReports[base];
  // Stops the whole run, unlike a vanished report, which is merely left out with the rest still
  // made.
  if (!build) throw new Error(`No renderer for ${base}`);
  return build({ ...env, reportLabel: label, figPrefix: key, labelSuffix }, filters);
}

/**
 * Each key serves three times: to look up figures the pack already has, as the prefix for figures
 * built here, and as the part that `headline` replaces. It must therefore equal the statement's
 * key in a pack.
 */
const statements = { profit_loss: buildProfitLoss, balance_sheet: buildBalanceSheet };

/**
 * What every revision keeps, whatever its reports are, so that any two can be compared: first what both statements of the whole
 * company sum up to. `known` are the figures of those that the pack has anyway.
 */
async function headlineFigures(
  env: PlainEnvironment,
  { components, tiles }: JudgedOverview,
  known: ReadonlyMap<string, readonly ReportFigure[]>,
): Promise<ReportFigure[]> {
  const sums: ReportFigure[] = [];
  for (const [key, build] of Object.entries(statements)) {
    const plain = { ...env, comparatives: [], reportLabel: '', figPrefix: key, labelSuffix: '' };
    // An unfiltered statement in the pack is reused instead of being built again. Otherwise it is
    // built here without filters or comparatives, and only its figures are kept.
    const figures = known.get(key) ?? (await build(plain)).figures;
    // Works on copies, so a statement in the pack keeps its own figures too: `profit_loss.x` stays
    // and `headline.x` is added. `changeSummary` later folds such twins into one line.
    sums.push(...figures.map((figure) => ({ ...figure, key: figure.key.replace(key, 'headline') })));
  }
  // A component without a value is stored as 0, so the key is there in each revision.
  const headline = (name: string, label: string, value: number | undefined): ReportFigure => {
    return { key: `headline.${name}`, label, value: value ?? 0, unit: 'currency' };
  };
  return [
    ...sums,
    headline('cash', 'Cash', components.cash),
    headline('accounts_receivable', 'Accounts receivable', components.accountsReceivable),
    headline('accounts_payable', 'Accounts payable', components.accountsPayable),
    ...tiles
      .filter(({ key }) => key !== 'cash')
      .map(({ key, label, value, unit }): ReportFigure => ({ key: `kpi.${key}`, label, value, unit })),
  ];
}

type FigureSet = Revision['figures'];

/** What moved by a cent or more, or came or went, in the order in which the figures were made. The same line once. */
export function changeSummary(before: FigureSet | undefined, now: FigureSet): FigureChange[] {
  // A first revision has nothing to be compared with.
  if (!before) return [];
  const seen = new Set<string>();
  return Object.entries(now)
    .toSorted(([, one], [, other]) => one.order - other.order)
    .flatMap(([key, { label, value: to, unit }]): FigureChange[] => {
      // Figures are matched by key alone, and one without an earlier counterpart is passed over.
      const earlier = before[key];
      if (!earlier || isSame(earlier.value, to)) return [];
      // If net income goes from 100 to 120, it moves under both its headline key and its report
      // key. Label and both values are equal, so only the first is listed, which is the headline
      // one.
      const line = JSON.stringify([label, earlier.value, to]);
      if (seen.has(line)) return [];
      seen.add(line);
      return [{ key, label, from: earlier.value, to, unit }];
    });
}

/**
 * Null equals only null, so a figure that gains or loses its value has moved. Between numbers,
 * 0.00005 apart is the same and 0.01 apart is a change.
 */
const isSame = (one: number | null, other: number | null) =>
  one === null || other === null ? one === other : Math.abs(one - other) < 0.0001;
