// A revision of a board pack as pages: to print, to present on screen, and to read behind a shared link. All three draw the
// frozen tables and know nothing of the books.
import { Markup, markup } from '../../../frame/common/markup.ts';
import { baseStyles, printStyles, screenStyles, viewerStyles } from './render-styles.ts';
import { fmtDate, type TableModel, type TableRow, type Tone } from './table-model.ts';
import { fmtValue, periodLabel, unitOfCell } from './table-text.ts';

/** A headline figure that moved since the revision before. */
export interface FigureChange {
  key: string;
  label: string;
  /**
   * Null is drawn as a dash, on either side of the change.
   */
  from: number | null;
  to: number | null;
  unit: string;
}

export interface PackSection {
  /** The pack's entry: one report may stand in it twice, with other filters. */
  key: string;
  label: string;
  model: TableModel;
}

export interface DocumentInput {
  companyName: string;
  /** As a data URI. */
  logo: string | null;
  packName: string;
  title: string;
  confidentiality: string;
  periodStart: string;
  periodEnd: string;
  asOfDate: string;
  /**
   * Counts from 1. Revision 1 has no page of changes, no revision in its title and no revised
   * stamp.
   */
  revisionNo: number;
  /** 'YYYY-MM-DD' */
  generatedOn: string;
  firstGeneratedOn: string;
  commentaryEnabled: boolean;
  commentary: string;
  changeSummary: readonly FigureChange[];
  sections: readonly PackSection[];
  /** Only what somebody has approved is ever printed. */
  insights: readonly { report_key: string; text: string; status: string }[];
  /** Entries of the contents lead to their pages. */
  tocLinks?: boolean;
}

export interface DocumentPage {
  id: string;
  label: string;
  /** The entry of the pack whose report it shows. */
  key: string | null;
}

/** The whole document to print, with page numbers in its margins. */
export function renderDocument(input: DocumentInput): string {
  const head = markup`<meta name="robots" content="noindex">`;
  // The print rules follow the base rules, so at equal specificity they win. The margin texts
  // travel inside the styles, because the page margins are filled by CSS and not by elements of
  // the body.
  return wholePage(input, head, baseStyles + printStyles(marginTexts(input)), 'bp-print');
}

/** The pages without a document around them, and where each of them stands. */
export function renderFragment(input: DocumentInput): { html: string; sections: DocumentPage[] } {
  // The pages are built once, and both the html and the list of sections come from them, so ids
  // and order agree between the two.
  const pages = pagesOf(input);
  const html = markup`${styleElement(baseStyles + screenStyles)}${container(pages, 'bp-screen')}`.text;
  // Leaves out the body of each page, which already stands in the html.
  return { html, sections: pages.map(({ id, label, key }) => ({ id, label, key })) };
}

/**
 * Inline styles must be allowed for the page's own style element, and data images for the logo on
 * the cover. A logo given as a web address would not load here.
 */
const viewerPolicy =
  "default-src 'none'; img-src data:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'";

/** Stands alone behind a shared link: it runs nothing, and loads nothing from anywhere. */
export function renderViewerDocument(input: DocumentInput): string {
  // Wrapped by hand, so nothing in it is escaped. That works because the policy is a constant
  // whose quotes are single ones, which fit inside the double-quoted attribute.
  const head = new Markup(`<meta name="robots" content="noindex, nofollow"><meta name="referrer" content="no-referrer">
<meta http-equiv="Content-Security-Policy" content="${viewerPolicy}">`);
  // Works on a copy, so the caller's input keeps its own tocLinks, and the links are on here
  // whatever it says.
  return wholePage({ ...input, tocLinks: true }, head, baseStyles + viewerStyles, 'bp-viewer');
}

/**
 * Shared by the printed and the shared document, which differ in head, styles and class name. The
 * title is escaped by the template, while head and styles are Markup already and go in as they
 * are.
 */
function wholePage(input: DocumentInput, head: Markup, styles: string, className: string): string {
  return markup`<!DOCTYPE html>
<html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
${head}<title>${documentTitle(input)}</title>${styleElement(styles)}</head>
<body>${container(pagesOf(input), className)}</body></html>`.text;
}

/**
 * HTML escapes are not decoded inside a style element, so the styles go in raw. Any text from the
 * pack must therefore have been made harmless for CSS beforehand, as printStyles does with its
 * margin texts.
 */
const styleElement = (styles: string) => new Markup(`<style>${styles}</style>`);

/** 'Monthly Management — September 2026 (Revision 2)' */
export function documentTitle({ title, periodStart, periodEnd, revisionNo }: DocumentInput): string {
  const revision = revisionNo > 1 ? ` (Revision ${revisionNo})` : '';
  return `${title} — ${periodLabel(periodStart, periodEnd)}${revision}`;
}

function marginTexts(input: DocumentInput) {
  const { companyName, title, periodStart, periodEnd, confidentiality } = input;
  return {
    header: [companyName, title, periodLabel(periodStart, periodEnd)].filter(Boolean).join(' · '),
    confidentiality,
    revised: revisedStamp(input),
  };
}

/**
 * The empty string for a first revision makes printStyles leave out the box in the bottom centre.
 */
const revisedStamp = ({ revisionNo, generatedOn }: DocumentInput): string =>
  revisionNo > 1 ? `Revised ${fmtDate(generatedOn)} · Revision ${revisionNo}` : '';

interface Page extends DocumentPage {
  body: Markup;
}

function pagesOf(input: DocumentInput): Page[] {
  // Optional pages come as lists of none or one, so they can be spread without checks. The
  // contents are built from this list, which is why the cover and the contents page do not appear
  // in them.
  const pages = [...changesPage(input), ...commentaryPage(input), ...reportPages(input)];
  const contents = markup`<h2>Contents</h2><ol class="bp-toc">${pages.map(
    ({ id, label }) => markup`<li>${input.tocLinks ? markup`<a href="#${id}">${label}</a>` : label}</li>`,
  )}</ol>`;
  return [
    { id: 'bp-cover', label: 'Cover', key: null, body: coverBody(input) },
    { id: 'bp-contents', label: 'Contents', key: null, body: contents },
    ...pages,
  ];
}

function coverBody(input: DocumentInput): Markup {
  const { companyName, logo, title, periodStart, periodEnd, asOfDate, revisionNo, generatedOn, firstGeneratedOn } =
    input;
  // The balance date is printed when it differs from the end of the period; otherwise it would say
  // the same thing twice. The line counts on markup printing nothing for false.
  const isLater = asOfDate !== periodEnd;
  return markup`${logo && markup`<img class="bp-cover-logo" src="${logo}" alt="">`}
    <p class="bp-cover-company">${companyName}</p>
    <h1 class="bp-cover-title">${title}</h1>
    <p class="bp-cover-period">${periodLabel(periodStart, periodEnd)}</p>
    <p class="bp-cover-facts">${isLater && markup`Balances as of ${fmtDate(asOfDate)}<br>`}${
      revisionNo > 1
        ? markup`Revision ${revisionNo}, ${fmtDate(generatedOn)}<br>First issued ${fmtDate(firstGeneratedOn)}`
        : markup`Issued ${fmtDate(generatedOn)}`
    }</p>`;
}

function changesPage({ revisionNo, changeSummary }: DocumentInput): Page[] {
  if (revisionNo === 1) return [];
  // Revision 3 gives 'Changes since Revision 2': the comparison is with the revision directly
  // before.
  const label = `Changes since Revision ${revisionNo - 1}`;
  // Both values are written in the unit of the figure. A figure that was null before and is 0 now
  // reads '—' and then '0.00' in currency.
  const rows = changeSummary.map(
    ({ label: figure, from, to, unit }) => markup`<tr><th scope="row">${figure}</th>
      <td>${fmtValue(from, unit)}</td><td>${fmtValue(to, unit)}</td></tr>`,
  );
  const body = markup`<h2>${label}</h2>${
    rows.length > 0
      ? markup`<table class="bp-table"><thead><tr><th scope="col">Figure</th><th scope="col">Previously</th>
          <th scope="col">Now</th></tr></thead><tbody>${rows}</tbody></table>`
      : markup`<p class="bp-empty">No headline figure moved.</p>`
  }`;
  return [{ id: 'bp-changes', label, key: null, body }];
}

function commentaryPage({ commentaryEnabled, commentary }: DocumentInput): Page[] {
  // Commentary of nothing but blanks counts as none, so neither a page nor an entry in the
  // contents appears for it.
  if (!commentaryEnabled || commentary.trim() === '') return [];
  // Goes in as one escaped text; its line breaks survive through the pre-wrap rule of
  // bp-commentary.
  const body = markup`<h2>Commentary</h2><div class="bp-commentary">${commentary}</div>`;
  return [{ id: 'bp-commentary', label: 'Commentary', key: null, body }];
}

function reportPages({ sections, insights }: DocumentInput): Page[] {
  // Ids are numbered by position from 1, not made from the key or label, so they are unique within
  // the document and fit for links. Reordering the sections changes them.
  return sections.map(({ key, label, model }, index) => {
    const notes = (model.notes ?? []).map((note) => markup`<li>${note}</li>`);
    // Insights are matched to the key of the pack's entry, so a report that stands twice in the
    // pack can carry different insights in each place. Drafts and blank texts fall out here,
    // before anything is drawn.
    const approved = insights.filter((each) => {
      return each.report_key === key && each.status === 'approved' && each.text.trim() !== '';
    });
    // A text in model.empty takes the place of the table, even if there are rows. renderTable
    // returns a plain string, so it is wrapped as Markup again; otherwise its tags would be
    // escaped and shown as text.
    const body = markup`<h2>${model.title}</h2>
      ${model.subtitle && markup`<p class="bp-subtitle">${model.subtitle}</p>`}
      ${model.empty ? markup`<p class="bp-empty">${model.empty}</p>` : new Markup(renderTable(model))}
      ${
        approved.length > 0 &&
        markup`<div class="bp-insights"><h3>Insights</h3>
        <ul>${approved.map(({ text }) => markup`<li>${text}</li>`)}</ul></div>`
      }
      ${notes.length > 0 && markup`<ul class="bp-notes">${notes}</ul>`}`;
    return { id: `bp-report-${index + 1}`, label, key, body };
  });
}

const container = (pages: readonly Page[], className: string): Markup =>
  markup`<div class="bp-doc ${className}">${pages.map(
    ({ id, label, body }) => markup`<section class="bp-page${id === 'bp-cover' && ' bp-cover'}" id="${id}"
      data-title="${label}">${body}</section>`,
  )}</div>`;

function renderTable(model: TableModel): string {
  const { labelHeader, columns, rows } = model;
  // Worked out once per column, for the header and the cells below it, so both align the same way.
  // The unit of a row is not considered: a text row in a currency column stays right-aligned.
  const isText = columns.map((column) => (column.unit ?? model.unit) === 'text');
  const heads = columns.map(
    ({ label, sub }, index) =>
      markup`<th scope="col"${isText[index] && new Markup(' class="bp-text"')}>${label}${
        sub && markup`<small>${sub}</small>`
      }</th>`,
  );
  // The label column is not counted: five value columns keep the normal size, six get the smaller
  // type.
  const isWide = columns.length > 5;
  return markup`<table class="bp-table${isWide && ' bp-wide'}"><thead><tr><th scope="col">${labelHeader}</th>${heads}</tr></thead>
    <tbody>${rows.map((row) => rowMarkup(model, row, isText))}</tbody></table>`.text;
}

function rowMarkup(model: TableModel, row: TableRow, isText: readonly boolean[]): Markup {
  const { kind, label, values = [], indent = 0, tones = [] } = row;
  const { columns } = model;
  // The extra one stands for the column of labels.
  if (kind === 'spacer') return markup`<tr class="bp-spacer"><td colspan="${columns.length + 1}"></td></tr>`;
  // The tag is left open on purpose: a heading adds its colspan before closing it, other rows
  // close it at once. Indents stop at 6 because the stylesheet has no class beyond that, so a
  // depth of 9 is drawn like 6 rather than with no indent.
  const name = markup`<th scope="${kind === 'heading' ? 'rowgroup' : 'row'}" class="bp-indent-${Math.min(indent, 6)}"`;
  if (kind === 'heading')
    return markup`<tr class="bp-heading">${name} colspan="${columns.length + 1}">${label}</th></tr>`;
  // Goes by the columns and not by the values, so a row with too few values still gets all its
  // cells, the rest as dashes.
  const cells = columns.map((column, index) => {
    const value = values[index];
    const text = fmtValue(value, unitOfCell(model, column, row));
    // Judged by the written text, so a value that is no number, such as 'abc' under currency, is
    // greyed like a null.
    const isMissing = text === '—';
    // An explicit tone wins over the highlighting of negatives. Null becomes 0 and undefined NaN,
    // neither below zero, so a missing value is not marked red by the highlighting.
    const tone = toneClass(tones[index]) || (column.highlightNegative && Number(value) < 0 ? 'bp-bad' : '');
    const isBadge = column.badge && !isMissing;
    // In a badge the tone belongs to the span, so the cell leaves it out. A missing value gets no
    // badge and is drawn as a plain dash.
    const classes = [isText[index] && 'bp-text', isMissing && 'bp-none', !isBadge && tone].filter(Boolean).join(' ');
    return markup`<td class="${classes}">${isBadge ? markup`<span class="bp-badge ${tone}">${text}</span>` : text}</td>`;
  });
  return markup`<tr class="bp-${kind}">${name}>${label}</th>${cells}</tr>`;
}

/**
 * Null and undefined both give an empty string, which the callers filter out or fall through.
 */
const toneClass = (tone: Tone | undefined): string => (tone ? `bp-${tone}` : '');
