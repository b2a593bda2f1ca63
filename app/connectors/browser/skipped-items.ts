// What a service has reported and nobody could record, with the reason and what can be done about it.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { capitalize } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { itemPicker } from '../../frame/browser/picker.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { request } from '../../frame/browser/request.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import type { SkippedItem, UnmatchedLine } from '../common/integrations.ts';
import { integrationsChanged } from './changes.ts';
import { integrationsEmptyState } from './empty-state.ts';
import styles from './skipped-items.css' with { type: 'text' };

// Shows what a service could not get recorded, in one dialog that all services share, and lets
// people match items, retry or put an entry away. Slug and name travel from the opener through the
// modal to `show`, which keeps them in `opened` so that later steps know which service is on
// screen. The buttons of a row work with the id of that row alone. An action that went through
// ends in `redraw`, which reads the list again and then calls `integrationsChanged`.
addStyles(styles);

const modal = mountModal({
  id: 'integrationIssuesModal',
  title: 'Skipped items',
  size: 'medium',
  body: html`<div id="integrationIssues"></div>`,
  onOpen: show,
});

/**
 * Written by `show` at each opening, and read by the actions for their messages and by `redraw`
 * for its arguments. Both are empty until the dialog has been opened once.
 */
let opened = { slug: '', name: '' };

export function viewIntegrationIssues(slug: string, name: string): Promise<boolean> {
  return openModal('integrationIssuesModal', slug, name);
}

async function show(slug: string, name: string): Promise<void> {
  // Set before the request, so that `redraw` and the messages already speak of this service while
  // the list is still loading.
  opened = { slug, name };
  modal.querySelector('.modal-title')!.textContent = `${name} — skipped items`;
  const { issues } = await request<{ issues: SkippedItem[] }>('GET', `/api/integrations/${slug}/issues`);
  draw(
    document.getElementById('integrationIssues')!,
    issues.length > 0
      ? html`<ul class="skipped-items" tabindex="-1" autofocus>${issues.map(itemTemplate)}</ul>`
      : integrationsEmptyState(
          'complete',
          'Nothing was skipped',
          `Everything that ${name} has reported is recorded, or waits for the next sync.`,
        ),
  );
  // Has to follow `draw`: the selects come out of `lineTemplate` empty, and only here does each
  // one get its picker. An issue without usable lines has no select and is passed over.
  for (const select of modal.querySelectorAll<HTMLSelectElement>('select[data-external]'))
    itemPicker(select, { placeholder: 'Choose the matching item', waits: true });
}

function itemTemplate(item: SkippedItem): TemplateResult {
  const { id, reference, error_message, occurred_at, stock_unmatched } = item;
  // A line without an external id is left out, since that id is what a match is saved under. Of
  // two lines with the ids "A1" and null, only the first gets a select; if none remains, "Save
  // matches" is not offered either.
  const lines = (stock_unmatched ?? []).filter((line) => line.external_id);
  // The first of these that is not null names the row: the reference, then the external id, then
  // the kind of record. The buttons repeat it in their aria-labels, so that "Retry" of one row can
  // be told from "Retry" of the next.
  const label = reference ?? item.external_id ?? recordKindOf(item.event_type);
  return html`<li data-item=${id}><div class="skipped-head"><strong>${label}</strong>
      ${occurred_at ? html`<span class="text-muted">${formatMoment(occurred_at)}</span>` : nothing}</div>
    <p>${error_message}</p>
    ${mayWrite() ? lines.map(lineTemplate) : nothing}
    <span class="toolbar writes">${
      lines.length > 0
        ? html`<button type="button" class="btn btn-small" aria-label="Save matches of ${label}"
            @click=${once(() => saveStockMatches(id))}>Save matches</button>`
        : nothing
    }<button type="button" class="btn btn-small" aria-label="Retry ${label}"
        @click=${once(() => retryIntegrationIssue(id))}>${icon('repeat')}Retry</button>
      <button type="button" class="btn btn-small" aria-label="Put away ${label}"
        @click=${once(() => putAway(id, label))}>Put away</button></span></li>`;
}

/** "Payment" of "PAYMENT_CREATE": some services name no record in their notices. */
const recordKindOf = (eventType: string): string => capitalize(eventType.trim().split(/[^a-z]/i)[0]);

function lineTemplate({ name, external_id }: UnmatchedLine): TemplateResult {
  return html`<label class="field"><span>${name || external_id}</span>
    <select data-external=${external_id} aria-label="Item for ${name || external_id}"></select></label>`;
}

async function retryIntegrationIssue(id: number): Promise<void> {
  // If this request rejects, neither the notice nor the redraw happens, and the row stays as it
  // was.
  await request('POST', `/api/integrations/issues/${id}/retry`);
  showNotice('Queued for another attempt. Use "Sync now" to run it now.', 'success');
  await redraw();
}

async function putAway(id: number, label: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Put away',
    message: `Put ${label} away?\n\nDo this once you have entered it yourself, or if your books don't need it. It leaves this list, and nothing more but its refunds is recorded, even if ${opened.name} reports it again.`,
    confirmText: 'Put away',
    method: 'POST',
    path: `/api/integrations/issues/${id}/put-away`,
    done: `${label} was put away`,
  });
  // Without a true answer the list is left alone, as nothing in it has changed.
  if (isDone) await redraw();
}

async function saveStockMatches(id: number): Promise<void> {
  // The selector is held to the row of this issue, so choices made in other rows are not sent
  // along with it.
  const selects = modal.querySelectorAll<HTMLSelectElement>(`[data-item="${id}"] select[data-external]`);
  // Selects without a choice are dropped, so some lines can be matched and others left. Values of
  // "12", "" and "7" give two matches, with the product ids 12 and 7 as numbers.
  const matches = [...selects].flatMap(({ value, dataset }) =>
    value ? [{ external_id: dataset.external, product_id: Number(value) }] : [],
  );
  if (matches.length === 0) {
    showNotice('Choose the matching item first', 'error');
    return;
  }
  await request('POST', `/api/integrations/issues/${id}/match-items`, { matches });
  const items = matches.length === 1 ? 'this item' : 'these items';
  showNotice(
    `Matched. Future ${opened.name} sales of ${items} update stock automatically; this sale updates on the next sync.`,
    'success',
  );
  await redraw();
}

async function redraw(): Promise<void> {
  // The list comes first: if reading it fails, `integrationsChanged` is not called.
  await show(opened.slug, opened.name);
  await integrationsChanged();
}
