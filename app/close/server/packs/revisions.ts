// What was made of a pack for a period, as it was then: to present, to print, and to look back at.
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import {
  type DocumentInput,
  type FigureChange,
  type PackSection,
  renderDocument,
  renderFragment,
} from '../../../reports/common/board-packs/boardroom-render.ts';
import { periodLabel } from '../../../reports/common/board-packs/table-text.ts';
import { type Branding, type Edition, type Insight, type Revision, staleWarning } from '../../common/packs.ts';
import { notClosedWarning } from '../month-end/close-summary.ts';
import { readStaleness } from './fingerprint.ts';
import { loadPackRow } from './packs.ts';

/** What of the pack a revision keeps. */
export interface PackSnapshot {
  /**
   * The name at the time of the revision, which documents print; pack_name in RevisionRow is the
   * name the pack has now.
   */
  name: string;
  branding: Branding;
  commentary_enabled: boolean;
}

/**
 * One revision joined with its edition, pack, company and author. The period comes from the
 * edition, and the names of pack, company and author are read live, so they can differ from those
 * at the time of generation.
 */
export interface RevisionRow {
  id: number;
  company_id: number;
  pack_id: number;
  edition_id: number;
  revision_no: number;
  as_of_date: string;
  generated_at: Date;
  generated_by: number | null;
  /**
   * Compared with the books by readStaleness to tell whether the figures still hold.
   */
  data_fingerprint: string | null;
  figures: Revision['figures'];
  change_summary: FigureChange[];
  sections: PackSection[];
  warnings: string[];
  ai_insights: Insight[];
  ai_reviewed_at: Date | null;
  commentary: string;
  pack_snapshot: PackSnapshot;
  period_start: string;
  period_end: string;
  pack_name: string;
  ai_review_required: boolean;
  generated_by_name: string | null;
  /**
   * When the revision with the lowest number in the same edition was made; for that revision
   * itself it equals generated_at.
   */
  first_generated_at: Date;
  company_name: string;
}

/** Without the printed document, which is large and never shown. */
export async function loadRevisionRow(client: Runner, companyId: number, revisionId: number): Promise<RevisionRow> {
  // Users are joined from the left, so a revision without a known author is still found, with a
  // null name. The other joins are inner ones: each revision needs its edition, pack and company.
  const { rows } = await client.query<RevisionRow>(
    `SELECT revision.id, revision.company_id, revision.pack_id, edition_id, revision_no, revision.as_of_date, generated_at,
       generated_by, data_fingerprint, figures, change_summary, sections, warnings, ai_insights, ai_reviewed_at, commentary,
       pack_snapshot, period_start, period_end, pack.name AS pack_name, pack.ai_review_required,
       username AS generated_by_name, company.name AS company_name, (
         SELECT generated_at FROM board_pack_revisions first WHERE first.edition_id = edition.id ORDER BY revision_no LIMIT 1
       ) AS first_generated_at
     FROM board_pack_revisions revision JOIN board_pack_editions edition ON edition.id = edition_id
     JOIN board_packs pack ON pack.id = revision.pack_id JOIN companies company ON company.id = revision.company_id
     LEFT JOIN users ON users.id = generated_by
     WHERE revision.company_id = $1 AND revision.id = $2`,
    [companyId, revisionId],
  );
  if (!rows[0]) throw notFound('Revision not found');
  return rows[0];
}

/**
 * Written in lower case, because readLogo lowers the stored type before it looks here. A type that
 * is not listed means no logo.
 */
const logoTypes = ['image/png', 'image/jpeg', 'image/jpg', 'image/gif', 'image/webp', 'image/svg+xml'];

async function readLogo(client: Runner, companyId: number): Promise<string | null> {
  const { rows } = await client.query<{ data: string | null; type: string | null }>(
    'SELECT logo_data AS data, logo_mime_type AS type FROM invoice_branding WHERE company_id = $1',
    [companyId],
  );
  const { data, type } = rows[0] ?? {};
  const mimeType = type?.toLowerCase() ?? '';
  // Base64 text may be stored with line breaks, which are taken out so that the data URL is one
  // unbroken string. No row, no data or another type all give null, and the document goes without
  // a logo.
  return data && logoTypes.includes(mimeType) ? `data:${mimeType};base64,${data.replace(/\s/g, '')}` : null;
}

/** The name and logo of the company are today's, the rest is as it was. */
export async function docInputFor(client: Runner, row: RevisionRow): Promise<DocumentInput> {
  // Taken from the snapshot and not from the pack, so renaming or rebranding a pack leaves its
  // older revisions alone. The logo is queried only if the snapshot asks for it, and an empty
  // title gives way to the name.
  const { name, branding, commentary_enabled } = row.pack_snapshot;
  return {
    companyName: row.company_name,
    logo: branding.show_logo ? await readLogo(client, row.company_id) : null,
    packName: name,
    title: branding.title || name,
    confidentiality: branding.confidentiality_line,
    ...{ periodStart: row.period_start, periodEnd: row.period_end, asOfDate: row.as_of_date },
    revisionNo: row.revision_no,
    generatedOn: localDateStr(row.generated_at),
    firstGeneratedOn: localDateStr(row.first_generated_at),
    commentaryEnabled: commentary_enabled,
    commentary: row.commentary,
    changeSummary: row.change_summary,
    sections: row.sections,
    insights: row.ai_insights,
  };
}

/** One that was made just now is compared with the books when somebody looks at it the next time. */
export async function getRevision(companyId: number, revisionId: number, { isNew = false } = {}): Promise<Revision> {
  const row = await loadRevisionRow(database, companyId, revisionId);
  const { period_start: periodStart, period_end: periodEnd, as_of_date: asOf } = row;
  // For a new revision the fingerprint is withheld from this one check only. The stored one is
  // untouched, so a later call without isNew does compare it.
  const stored = { days: { periodStart, periodEnd, asOf }, fingerprint: isNew ? null : row.data_fingerprint };
  // One entry goes in and one is expected back. Unlike in listEditions, a failure is not caught
  // here and makes the whole call fail.
  const [staleness] = await readStaleness(companyId, [stored]);
  const { stale, closed, closed_period_changed } = staleness!;
  const { html, sections } = renderFragment(await docInputFor(database, row));
  // Picks the wording only; it is shown just when stale is set.
  const changed = closed_period_changed
    ? 'This period is closed, but its data has changed since this pack was generated.'
    : staleWarning;
  // A closed period needs no such warning, so the state of the close is looked up only for an open
  // one.
  const open = closed ? null : await openPeriodWarning(companyId, periodEnd);
  // The warnings run from the current ones to the stored: changed data first, then the open
  // period, then those kept with the revision. The sections are those that renderFragment returns
  // with the html, while reports lists the stored ones by key and label.
  return {
    ...{ id: row.id, edition_id: row.edition_id, pack_id: row.pack_id, pack_name: row.pack_name },
    ...{ revision_no: row.revision_no, period_start: periodStart, period_end: periodEnd, as_of_date: asOf },
    ...{ generated_at: row.generated_at.toISOString(), generated_by_name: row.generated_by_name, html },
    ...{ figures: row.figures, change_summary: row.change_summary, ai_insights: row.ai_insights },
    ...{ ai_reviewed_at: row.ai_reviewed_at?.toISOString() ?? null, commentary: row.commentary },
    ...{ stale, closed_period_changed, period_closed: closed, sections },
    warnings: [...(stale ? [changed] : []), ...(open ? [open] : []), ...row.warnings],
    period_label: periodLabel(periodStart, periodEnd),
    reports: row.sections.map(({ key, label }) => ({ key, label })),
  };
}

/**
 * Always comes back with a text. The general sentence stands in both when the lookup fails, which
 * is logged, and when it has nothing to say.
 */
async function openPeriodWarning(companyId: number, periodEnd: string): Promise<string> {
  const warning = await notClosedWarning(companyId, periodEnd).catch((error) => {
    console.error('The close of the period could not be read:', error.message);
    return null;
  });
  return warning ?? 'This period has not been closed; figures may still change';
}

/** With the commentary and the insights as they are by now. */
export async function getPrintDocument(companyId: number, revisionId: number): Promise<string> {
  // Rendered anew on each call from the same input as the view on screen, so the two agree on
  // content.
  return renderDocument(await docInputFor(database, await loadRevisionRow(database, companyId, revisionId)));
}

interface ListedRevision {
  id: number;
  edition_id: number;
  revision_no: number;
  as_of_date: string;
  generated_at: Date;
  generated_by_name: string | null;
  data_fingerprint: string | null;
}

export async function listEditions(companyId: number, packId: number): Promise<Edition[]> {
  // Called for its refusal alone: an unknown pack is reported as not found instead of as a pack
  // without editions.
  await loadPackRow(database, companyId, packId);
  const { rows: editions } = await database.query<Omit<Edition, 'period_label' | 'revisions'>>(
    `SELECT id, period_start, period_end, as_of_date, latest_revision FROM board_pack_editions
     WHERE company_id = $1 AND pack_id = $2 ORDER BY period_end DESC, period_start DESC, id DESC`,
    [companyId, packId],
  );
  // Fetches the revisions of all editions at once and leaves the grouping to the code below.
  // Newest first here means newest first within each edition too.
  const { rows: revisions } = await database.query<ListedRevision>(
    `SELECT revision.id, edition_id, revision_no, as_of_date, generated_at, username AS generated_by_name, data_fingerprint
     FROM board_pack_revisions revision LEFT JOIN users ON users.id = generated_by
     WHERE company_id = $1 AND pack_id = $2 ORDER BY revision_no DESC`,
    [companyId, packId],
  );
  const periods = new Map(editions.map((edition) => [edition.id, edition]));
  // The period belongs to the edition but the as-of date to the revision, so each entry draws on
  // both. The order must stay that of revisions, as the answers are found by index.
  const stored = revisions.map(({ edition_id, as_of_date, data_fingerprint }) => {
    const { period_start: periodStart, period_end: periodEnd } = periods.get(edition_id)!;
    return { days: { periodStart, periodEnd, asOf: as_of_date }, fingerprint: data_fingerprint };
  });
  // As in the list of packs, a failed check is logged and leaves every revision marked as not
  // stale, so the history can still be opened.
  const staleness = await readStaleness(companyId, stored).catch((error) => {
    console.error('Boardroom stale check failed:', error.message);
    return [];
  });
  return editions.map((edition) => ({
    ...edition,
    period_label: periodLabel(edition.period_start, edition.period_end),
    revisions: revisions.flatMap(({ id, edition_id, revision_no, generated_at, generated_by_name }, index) => {
      // Revisions of other editions are skipped inside the callback and not filtered out
      // beforehand, because index must remain the position in the full list. If the third revision
      // is the first of its edition, its answer is still staleness[2].
      if (edition_id !== edition.id) return [];
      const stale = staleness[index]?.stale ?? false;
      return [{ id, revision_no, generated_at: generated_at.toISOString(), generated_by_name, stale }];
    }),
  }));
}
