// The close tab of the CFO center: is the month finished?
import { addStyles, draw, drawInPlace, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { formatDateDisplay, formatMoment, todayLocal } from '../../../frame/browser/local-dates.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { CloseHistory, CloseState, HistoryMonth } from '../../common/month-end.ts';
import styles from './close.css' with { type: 'text' };
import { applyTemplates, openLockDialog, openReopenDialog } from './close-dialogs.ts';
import { noteHistory, onMonthChanged, shown } from './close-state.ts';
import { monthLook } from './close-text.ts';
import { syncTaskFields, taskGroups } from './task-rows.ts';
import { openTemplateEditor } from './template-editor.ts';

let pane: HTMLElement | undefined;

addStyles(styles);
onMonthChanged(async () => {
  if (!pane?.isConnected) return;
  drawAll();
  await readHistory();
});

async function readHistory(): Promise<void> {
  const history = await request<CloseHistory>('GET', '/api/cfo/close/history').catch(() => null);
  if (history) takeHistory(history);
}

export async function render(container: HTMLElement | null): Promise<void> {
  if (!container) return;
  pane = container;
  shown.month = null;
  draw(
    pane,
    html`<div class="toolbar close-bar">
        <h2 class="section-title">Is the month finished?</h2>
        <span class="spacer"></span>
        <span class="close-picker">
          <button type="button" class="btn btn-quiet" id="closePrevious" title="Previous month" aria-label="Previous month"
            @click=${() => step(-1)}>${icon('left')}</button>
          <input type="month" class="form-input" id="closeMonth" aria-label="Month to close" max=${currentMonth()}
            value=${shown.key ?? ''} @change=${chooseMonth}>
          <button type="button" class="btn btn-quiet" id="closeNext" title="Next month" aria-label="Next month"
            @click=${() => step(1)}>${icon('right')}</button>
        </span>
        <button type="button" class="btn btn-quiet" title="Re-run the automatic checks" @click=${() => load()}>${icon('repeat')}Refresh</button>
        <button type="button" class="btn writes" @click=${openTemplateEditor}>${icon('edit')}Edit checklist</button>
      </div>
      <div id="closeStrip" class="close-strip"></div>
      <div id="closeBody" class="close-body" aria-busy="true"></div>`,
  );
  drawInPlace(part('closeBody'), html`<p class="text-muted" role="status">Checking the books…</p>`);
  await load();
}

const part = (id: string) => pane!.querySelector<HTMLElement>(`#${id}`)!;
const currentMonth = () => todayLocal().slice(0, 7);

function monthBeside(key: string, steps: 1 | -1): string {
  return addDays(`${key}-15`, steps * 30).slice(0, 7);
}

function step(steps: 1 | -1): unknown {
  const next = shown.key && monthBeside(shown.key, steps);
  return next && next <= currentMonth() && load(next);
}

function chooseMonth({ target }: Event): unknown {
  const { value } = target as HTMLInputElement;
  return /^\d{4}-\d\d$/.test(value) && value <= currentMonth() && load(value);
}

/** Without a month it is the one that is shown, and at first the one that the server proposes. */
async function load(key = shown.key): Promise<void> {
  const asking = askFor(load);
  const body = part('closeBody');
  body.classList.toggle('is-outdated', shown.month !== null);
  shown.key = key;
  const query = key ? `?period=${key}` : '';
  const reading = Promise.all([
    request<CloseState>('GET', `/api/cfo/close${query}`),
    request<CloseHistory>('GET', '/api/cfo/close/history').catch(() => null),
  ]);
  try {
    const answer = await asking.answer(reading);
    if (!answer) return;
    const [month, history] = answer;
    shown.key = month.period.key;
    shown.month = month;
    if (history) noteHistory(history);
    drawAll();
    // Looking at a month for the first time opens it, while its history may have been read already.
    if (history?.months.some(({ key: each, status }) => each === shown.key && status === 'not_started'))
      await readHistory();
  } catch (error) {
    if (!isAborted(error)) drawInPlace(body, failure(error as Error));
  }
  if (asking.isLatest()) body.classList.remove('is-outdated');
}

const failure = ({ message }: Error): TemplateResult =>
  html`<div class="empty-state">${icon('warning', 'icon-large')}<strong>The close checklist could not be loaded</strong>
    <p>${message}</p><button type="button" class="btn btn-primary" @click=${() => load()}>Try again</button></div>`;

function takeHistory(history: CloseHistory): void {
  noteHistory(history);
  drawStrip();
}

function drawAll(): void {
  const { month } = shown;
  if (!month) return;
  const field = part('closeMonth') as HTMLInputElement;
  field.value = month.period.key;
  (part('closeNext') as HTMLButtonElement).disabled = monthBeside(month.period.key, 1) > currentMonth();
  drawStrip();
  const body = part('closeBody');
  body.ariaBusy = null;
  drawInPlace(body, monthTemplate(month));
  syncTaskFields(body, month, drawAll);
}

function drawStrip(): void {
  const { history } = shown;
  if (!history) return;
  const { average_days_to_close: average, lock_date: lockDate } = history;
  const note =
    average === null
      ? 'Days to close appear here once months are locked.'
      : `Average ${average} days from month end to close.`;
  draw(
    part('closeStrip'),
    html`<div class="close-months" role="group" aria-label="Close history, last 12 months">${history.months.map(monthButton)}</div>
      <p class="text-muted text-small">${note} ${
        lockDate ? `Books locked through ${formatDateDisplay(lockDate)}.` : 'No lock date set.'
      }</p>`,
  );
  showCurrentMonth();
}

/** Phones show a few of them. */
const showCurrentMonth = () =>
  part('closeStrip').querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });

function monthButton({ key, label, status, days_to_close: days, done, total, overdue }: HistoryMonth): TemplateResult {
  const look = monthLook(status);
  const closed = days === null ? '' : `, closed ${days} days after month end`;
  const title = `${label}: ${look.label}${closed}${overdue > 0 ? `, ${overdue} overdue` : ''}`;
  const short =
    days !== null ? `${days}d` : status === 'not_started' ? '—' : total > 0 ? `${done}/${total}` : look.label;
  return html`<button type="button" class="close-month" aria-current=${key === shown.key ? 'true' : nothing} title=${title}
    aria-label=${title} @click=${() => load(key)}><span>${label.slice(0, 3)}</span>
    <span class="status ${overdue > 0 ? 'status-refused' : look.className}">${short}</span></button>`;
}

function monthTemplate(month: CloseState): TemplateResult {
  const { tasks, period } = month;
  return html`${headTemplate(month)}${
    tasks.length > 0
      ? taskGroups(month)
      : html`<div class="empty-state"><strong>This month has no checklist tasks</strong>
          <p>Add tasks to the checklist template, then apply them to this month.</p>
          <p class="buttons writes"><button type="button" class="btn" @click=${openTemplateEditor}>Edit checklist</button>
          <button type="button" class="btn" @click=${applyTemplates}>Apply template to ${period.label}</button></p></div>`
  }`;
}

function headTemplate({ period, progress, lock_date: lockDate }: CloseState): TemplateResult {
  const { label, end, status } = period;
  const look = monthLook(status);
  const isClosed = status === 'closed';
  const isBehind = isClosed && (lockDate === null || lockDate < end);
  return html`<section class="card close-head">
    <div class="close-title"><h3>${label}</h3><span class="status ${look.className}">${look.label}</span></div>
    <p class="close-progress"><progress max="100" value=${progress.percent} aria-label="Finished tasks"></progress>
      ${progress.done} of ${countOf(progress.total, 'task')} done, ${progress.percent}%</p>
    <p class="text-muted">${stateSentence({ period, progress })}</p>
    <div class="buttons writes">
      ${isClosed ? html`<button type="button" class="btn" @click=${openReopenDialog}>${icon('unlock')}Reopen ${label}</button>` : nothing}
      ${isClosed && !isBehind ? nothing : lockButton({ period, progress })}
    </div>
    ${
      isBehind
        ? html`<p class="message message-warning">The company settings have moved the lock date ${
            lockDate ? `back to ${formatDateDisplay(lockDate)}` : 'away'
          }, so entries of ${label} can be changed. Lock it again to protect it.</p>`
        : nothing
    }</section>`;
}

type Head = Pick<CloseState, 'period' | 'progress'>;

function lockButton({ period: { label, end, status }, progress }: Head): TemplateResult {
  const isReady = end < todayLocal() && (progress.ready_to_lock || status === 'closed');
  return html`<button type="button" class="btn ${isReady ? 'btn-primary' : ''}" ?disabled=${!isReady}
    @click=${openLockDialog}>${icon('lock')}Lock ${label}</button>`;
}

function stateSentence({ period, progress }: Head): string {
  const { status, closed_at, closed_by_name, reopened_at, reopened_by_name, reopen_reason, end, label } = period;
  if (status === 'closed' && closed_at) return `Locked by ${closed_by_name ?? 'Unknown'}, ${formatMoment(closed_at)}`;
  const reopened =
    status === 'reopened' && reopened_at
      ? `Reopened by ${reopened_by_name ?? 'Unknown'}, ${formatMoment(reopened_at)}: ${reopen_reason}. `
      : '';
  if (end >= todayLocal()) return `${reopened}${label} can be locked from ${formatDateDisplay(addDays(end, 1))}.`;
  const { length } = progress.remaining;
  return (
    reopened + (length > 0 ? `${countOf(length, 'task')} to finish before it can be locked.` : 'Everything is done.')
  );
}
