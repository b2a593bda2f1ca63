// Making editions of a pack, and the next revision of one, with what moved since the one before.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { closeModal, confirmDialog, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { FigureChange } from '../../../reports/common/board-packs/boardroom-render.ts';
import { fmtValue } from '../../../reports/common/board-packs/table-text.ts';
import { type Pack, type Revision, staleWarning } from '../../common/packs.ts';
import { nameDialog, showProgress } from './dialog-parts.ts';
import { packsChanged } from './pack-state.ts';
import { dayOfMoment, defaultPeriod, periodLabel } from './pack-text.ts';
import { printRevision } from './print.ts';

/**
 * Runs the dialogs that make a first edition or a further revision of a pack and then show the
 * outcome. The generate and refresh modals each remember what they were opened for, post to the
 * server behind a progress display, and hand the returned revision to the shared result modal.
 * That modal shows either the edition with its warnings or the figures that moved, and leads on to
 * printing, review or display.
 */
type NamedPack = Pick<Pack, 'name' | 'ai_enabled'>;

const inside = (modal: HTMLElement) => modal.querySelector<HTMLElement>('.modal-body')!;

/**
 * Set by `onOpen` and read by `save`, which is not given the pack.
 */
let generated: Pack;
const generateModal = mountModal({
  id: 'packGenerateModal',
  title: 'Generate',
  size: 'small',
  body: '',
  saveText: 'Generate now',
  onOpen(pack: Pack) {
    generated = pack;
    // May be missing, in which case both date fields start out empty and have to be filled in.
    const period = defaultPeriod(pack);
    nameDialog(
      generateModal,
      `Generate ${pack.name}`,
      'An edition is frozen: it stays as it was generated, even after the books change.',
    );
    draw(
      inside(generateModal),
      html`<div class="form-grid">
          <label class="field"><span>From</span><input type="date" class="form-input" name="periodStart" required value=${period?.start ?? ''}></label>
          <label class="field"><span>To</span><input type="date" class="form-input" name="periodEnd" required value=${period?.end ?? ''}></label>
        </div>
        <label class="field"><span>Balances as of</span><input type="date" class="form-input" name="asOf">
          <small class="field-hint">Empty: the last day of the period.</small></label>`,
    );
  },
  async save(requestKey) {
    const form = generateModal.querySelector('form')!;
    // Read before `showProgress` replaces the form with its spinner; afterwards the fields are no
    // longer in the dialog.
    const { periodStart, periodEnd, asOf } = readForm(form);
    // Dates from date inputs are year-month-day text, so comparing them as strings follows the
    // calendar. Equal dates pass: a period may be a single day.
    if (periodStart > periodEnd)
      return complainAbout(form.querySelector('[name="periodEnd"]')!, 'The period must not end before it starts.');
    const body = { periodStart, periodEnd, asOf: asOf || undefined, request_key: requestKey };
    // Held locally across the wait, because opening the dialog again would put another pack into
    // `generated`.
    const pack = generated;
    // If the request fails, `showProgress` puts the form back as it was and throws again, so
    // nothing below runs and the user's dates are still there.
    const { revision } = await showProgress(
      inside(generateModal),
      `Generating ${periodLabel(periodStart, periodEnd)}…`,
      'Every report runs against the books as they stand now. This can take several seconds.',
      () => request<{ revision: Revision }>('POST', `/api/boardroom/packs/${pack.id}/generate`, body),
    );
    void packsChanged();
    // After this dialog is gone.
    setTimeout(() => openModal('packResultModal', pack, revision));
  },
});

/**
 * The pack passes through `openModal` to `onOpen`, which stores it before `save` can need it.
 */
export const openGenerate = (pack: Pack) => openModal('packGenerateModal', pack);

/** Asked once a new pack is saved. */
export async function offerFirstGenerate(pack: Pack): Promise<void> {
  // Without a default period there is nothing to propose, so the question is not asked.
  const period = defaultPeriod(pack);
  if (!period) return;
  const wants = await confirmDialog({
    title: 'Generate the first edition?',
    message: `${pack.name} is saved. Generate its first edition now, for ${periodLabel(period.start, period.end)}? You can also do this later with Generate now.`,
    confirmText: 'Generate now',
    cancelText: 'Later',
  });
  if (wants) await openGenerate(pack);
}

/**
 * Counts the insights still in draft; the result modal uses it for the review button as well as
 * for its messages.
 */
const draftsOf = ({ ai_insights }: Revision) => ai_insights.filter(({ status }) => status === 'draft').length;

/** After it was made: what it says of itself, and what can be done with it. */
const resultModal = mountModal({
  id: 'packResultModal',
  title: 'Edition ready',
  body: '',
  footer: html`<button type="button" class="btn" data-close>Done</button>`,
  onOpen(pack: NamedPack, revision: Revision, isRefresh = false) {
    // The same modal serves both ways of making a revision. `isRefresh` selects the title and the
    // body, and leaves out the Print button.
    const period = periodLabel(revision.period_start, revision.period_end);
    const title = isRefresh ? `Revision ${revision.revision_no} of ${period} is ready` : 'Edition ready';
    nameDialog(resultModal, title);
    draw(inside(resultModal), isRefresh ? changesTemplate(revision) : editionTemplate(pack, revision, period));
    // Closes this dialog first and opens the next one only if `closeModal` yields a truthy result,
    // so a dialog that stays open is not covered by another.
    const follow = (id: string) => async () => (await closeModal('packResultModal')) && openModal(id, revision.id);
    draw(
      resultModal.querySelector('.modal-footer')!,
      html`<button type="button" class="btn" data-close>Done</button>
        ${isRefresh ? nothing : html`<button type="button" class="btn" @click=${() => printRevision(revision.id)}>Print</button>`}
        ${draftsOf(revision) > 0 ? html`<button type="button" class="btn writes" @click=${follow('packReviewModal')}>Review insights</button>` : nothing}
        <button type="button" class="btn btn-primary" autofocus @click=${follow('packPresentation')}>Display</button>`,
    );
  },
});

function editionTemplate({ name }: NamedPack, revision: Revision, period: string): TemplateResult {
  // The number is mentioned only from Revision 2 on.
  const { revision_no: number, generated_at } = revision;
  const drafts = draftsOf(revision);
  // Leaves out the warning about stale data. Just characters 5 to 29 of `staleWarning` are looked
  // for, ignoring case, so a warning still matches when its beginning or end is worded
  // differently.
  const warnings = revision.warnings.filter(
    (warning) => !warning.toLowerCase().includes(staleWarning.slice(5, 30).toLowerCase()),
  );
  return html`<p class="with-icon">${icon('complete', 'text-success')}<strong>${name}: ${period}${number > 1 ? ` · Revision ${number}` : ''}</strong></p>
    <p>Generated ${dayOfMoment(generated_at)}. This edition is frozen; Refresh creates a new revision if the books change.</p>
    ${
      drafts > 0
        ? html`<p class="message">${drafts === 1 ? '1 AI insight is a draft' : `${drafts} AI insights are drafts`}. Only approved insights appear in the pack.</p>`
        : nothing
    }
    ${warnings.length > 0 ? html`<ul class="bullets">${warnings.map((warning) => html`<li>${warning}</li>`)}</ul>` : nothing}`;
}

function changesTemplate(revision: Revision): TemplateResult {
  // The sentence above the table names the revision before this one: with `revision_no` 3 it
  // counts what moved since Revision 2. With no changes it is dropped and `changesTable` says so
  // itself.
  const { change_summary: changes, revision_no: number } = revision;
  return html`${
    changes.length > 0
      ? html`<p>${countOf(changes.length, 'headline figure')} moved since Revision ${number - 1}. This list also prints as an errata page at the front of the revised pack.</p>`
      : nothing
  }
    ${changesTable(changes)}
    ${draftsOf(revision) > 0 ? html`<p class="message">AI insights were redrafted and are waiting for your review.</p>` : nothing}`;
}

/**
 * Previous and new value go through `fmtValue` with the same unit, so both columns read alike. An
 * empty list gives a sentence instead of a bare table head.
 */
export function changesTable(changes: readonly FigureChange[]): TemplateResult {
  if (changes.length === 0)
    return html`<p class="text-muted">No headline figure moved since the previous revision.</p>`;
  return html`<table class="table"><thead><tr><th>Figure</th><th class="amount">Previously</th><th class="amount">Now</th></tr></thead>
    <tbody>${changes.map(
      ({ label, from, to, unit }) => html`<tr><td>${label}</td><td class="amount">${fmtValue(from, unit)}</td>
        <td class="amount"><strong>${fmtValue(to, unit)}</strong></td></tr>`,
    )}</tbody></table>`;
}

/**
 * What a refresh needs: `editionId` goes into the request path, the rest into the wording, and
 * `pack` on to the result modal.
 */
export interface RefreshedEdition {
  pack: NamedPack;
  editionId: number;
  revisionNo: number;
  period: string;
}

/**
 * The edition of the open refresh dialog, kept for `save` as `generated` is above.
 */
let refreshed: RefreshedEdition;
const refreshModal = mountModal({
  id: 'packRefreshModal',
  title: 'Refresh',
  size: 'small',
  body: '',
  saveText: 'Create revision',
  onOpen(edition: RefreshedEdition) {
    refreshed = edition;
    const { pack, revisionNo, period } = edition;
    // Only for the words shown beforehand: from Revision 2 the dialog speaks of Revision 3. The
    // number is not sent; the result modal shows the one in the server's answer.
    const next = revisionNo + 1;
    nameDialog(refreshModal, `Refresh ${period}?`);
    draw(
      inside(refreshModal),
      html`<p>This creates <strong>Revision ${next}</strong> of ${pack.name} for ${period}, with the same dates, using the books as they stand now.</p>
        <p>Revision ${revisionNo} is kept exactly as it is, so what was originally shown can always be reproduced. Revision ${next} lists every headline figure that moved and carries a “Revised” stamp.</p>
        ${
          pack.ai_enabled
            ? html`<p class="text-muted">AI insights are redrafted from the new figures and need review again; the earlier wording is shown alongside.</p>`
            : nothing
        }`,
    );
    // The button's text is fixed when the modal is mounted, so the number has to be written in at
    // each opening.
    refreshModal.querySelector('[type="submit"]')!.textContent = `Create Revision ${next}`;
  },
  async save(requestKey) {
    const { pack, editionId, revisionNo } = refreshed;
    // The refresh sends no dates, only the edition in the path and the request key. A failure
    // restores the explanation and skips the steps below.
    const { revision } = await showProgress(
      inside(refreshModal),
      `Creating Revision ${revisionNo + 1}…`,
      'Re-running every report against current data. This can take several seconds.',
      () =>
        request<{ revision: Revision }>('POST', `/api/boardroom/editions/${editionId}/refresh`, {
          request_key: requestKey,
        }),
    );
    void packsChanged();
    // Waits for a later task, as after generating. The `true` makes the result modal show the
    // changes instead of the edition.
    setTimeout(() => openModal('packResultModal', pack, revision, true));
  },
});

export const refreshEdition = (edition: RefreshedEdition) => openModal('packRefreshModal', edition);
