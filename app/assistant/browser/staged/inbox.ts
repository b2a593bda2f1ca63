// The prepared documents that wait for the user: a count on every screen, a panel beside it, and what can be done with each.

import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, draw, drawInto, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { updateCount } from '../../../frame/browser/main-app/sidebar.ts';
import { saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged, onSignedOut } from '../../../frame/browser/state.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { StagedItem } from '../../common/staged.ts';
import { formOf, updateOpenItems } from './capture.ts';
import styles from './inbox.css' with { type: 'text' };
import { add, path } from './staged-items.ts';
import { onStagedChanged, stagedChanged } from './staging.ts';

addStyles(styles);

let items: readonly StagedItem[] = [];

const panel = drawInto<HTMLElement>(
  document.body,
  html`<aside id="stagedInboxPanel" data-assistant aria-labelledby="stagedInboxTitle" inert>
    <header class="ai-chat-header"><h2 id="stagedInboxTitle">Staged Transactions</h2><span class="spacer"></span>
      <button type="button" class="row-button" id="stagedInboxClose" title="Close" aria-label="Close" @click=${() => close()}>${icon('close')}</button></header>
    <p class="text-muted">Items the assistant prepared for you. Nothing here has posted yet — <strong>View</strong> to inspect,
      <strong>Approve</strong> to post, or <strong>Decline</strong> to discard.</p>
    <div id="stagedInboxList"></div>
  </aside>`,
);

export const StagedInbox = { add, open, refresh };

onStagedChanged(refresh);
for (const follow of [onCompanyChanged, onSignedOut])
  follow(() => {
    items = [];
    close();
    drawPending();
  });

/** Slides the list in. */
export async function open(): Promise<void> {
  panel.classList.add('open');
  panel.inert = false;
  document.getElementById('stagedInboxClose')!.focus();
  await updateOpenItems();
  await refresh();
}

function close(): void {
  panel.classList.remove('open');
  panel.inert = true;
}

export async function refresh(): Promise<void> {
  const answer = await latest(panel, request<{ items: StagedItem[] }>('GET', path)).catch(() => undefined);
  if (!answer) return;
  items = answer.items;
  drawPending();
  void updateCount('staged');
}

function drawPending(): void {
  document.getElementById('stagedInboxBadge')!.hidden = items.length === 0;
  document.getElementById('stagedInboxCount')!.textContent = String(items.length);
  draw(document.getElementById('stagedInboxList')!, items.length ? items.map(cardTemplate) : nothingStaged);
}

const nothingStaged = html`<div class="ai-nothing-staged"><strong>Nothing staged right now</strong>
  <p>Ask the assistant to do something — e.g. "write a check to Acme for $500" — and it'll appear here for your approval.</p></div>`;

export function cardTemplate(item: StagedItem): TemplateResult {
  const { action_type, title, summary, created_at, status } = item;
  const name = title || action_type;
  const run = (work: (item: StagedItem, button: HTMLButtonElement) => Promise<void>) => (event: Event) =>
    work(item, event.currentTarget as HTMLButtonElement);
  return html`<article class="staged-card"><strong>${name}</strong>
    ${summary ? html`<p>${summary}</p>` : ''}
    <p class="text-muted">Staged ${new Date(created_at).toLocaleString()}</p>
    ${
      status === 'pending' && mayWrite()
        ? html`<div class="toolbar">
            <button type="button" class="btn btn-small" aria-label="View ${name}" @click=${run(view)}>${icon('eye')}View</button>
            <button type="button" class="btn btn-small" aria-label="Approve ${name}" @click=${run(approve)}>${icon('done')}Approve</button>
            <button type="button" class="btn btn-small btn-quiet" aria-label="Decline ${name}" @click=${run(decline)}>${icon('close')}Decline</button>
          </div>`
        : ''
    }</article>`;
}

async function view({ action_type: type, payload, id, request_key }: StagedItem): Promise<void> {
  close();
  const form = formOf(id);
  if (form) {
    form.querySelector<HTMLElement>('.modal-body input, .modal-body textarea')?.focus();
    return;
  }
  const { executeAIAction } = await import('../actions/actions.ts');
  await executeAIAction({ type, prefill: payload, item: { id, request_key } });
}

async function approve({ id }: StagedItem, button: HTMLButtonElement): Promise<void> {
  // Whoever has its form before them agrees to what stands there, which may be newer.
  const form = formOf(id);
  if (form) {
    close();
    await saveModal(form.id);
    return;
  }
  await whileBusy(button, 'Posting…', async () => {
    try {
      type Approved = { transaction_id: number; reopenedYears: ReopenedYear[] };
      const posted = await changeJournal<Approved>('create', 'POST', `${path}/${id}/approve`);
      if (!posted) return;
      booksChanged(posted);
      showNotice('Posted to your books', 'success');
    } catch (error) {
      showRefusal(error, 'Could not post this item. Try View to complete it.');
    }
    await stagedChanged();
  });
}

async function decline({ id }: StagedItem, button: HTMLButtonElement): Promise<void> {
  await whileBusy(button, 'Declining…', async () => {
    await request('POST', `${path}/${id}/decline`).catch((error) => showRefusal(error, 'Could not decline.'));
    await stagedChanged();
  });
}

function showRefusal(error: unknown, otherwise: string): void {
  if (!isAborted(error)) showNotice((error as Error).message || otherwise, 'error');
}
