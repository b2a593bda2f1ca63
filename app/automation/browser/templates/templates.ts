// Memorized transactions: all templates of the company, in the order that the user gives them.

import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { addStyles, type Content, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { onModalClosed } from '../../../frame/browser/modal.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { type ListAnswer, mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { whileShown } from '../../../frame/browser/view.ts';
import { journalChanged, onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedTemplate, ProcessedNow, TemplateKind } from '../../common/templates.ts';
import { onTemplatesChanged, templatesChanged } from '../changes.ts';
import { createNowFromTemplate } from './create-now.ts';
import { askAboutMissed } from './missed-documents.ts';
import { toggleRecurringTransaction } from './template-actions.ts';
import { TemplateOrder } from './template-order.ts';
import { formatFrequency, kindOf, templateAmount, templateStatus } from './template-words.ts';
import styles from './templates.css' with { type: 'text' };

export { formatFrequency };

addStyles(styles);

const view = 'memorized-transactions';
const path = '/api/memorized-transactions';
const bodyId = 'memorizedTransactionsTableBody';

/**
 * Both figures count active templates. One that is waiting has missed dates or a last failure.
 */
interface Summary {
  active: number;
  waiting: number;
}

/**
 * These forms are loaded when first asked for, so the list opens without their code.
 */
const editMemorizedTransaction = async (id: number) =>
  (await import('./template-editor.ts')).editMemorizedTransaction(id);
const showRecurringTransactionForm = async () => (await import('./recurring-form.ts')).showRecurringTransactionForm();
const openRecurringEntry = async () => (await import('./recurring-entry.ts')).openRecurringJournalEntryModal();

/**
 * The templates as last read, before the search narrows them. Reading and arranging put a new
 * array in its place, and search and the order work from it.
 */
let templates: readonly ListedTemplate[] = [];
/** Of which kind; all without one. */
let chosenKind: TemplateKind | undefined;

const list = mountRecordList<ListedTemplate, Summary>(view, {
  records: 'memorized transactions',
  columns: [
    { title: 'Template', show: nameWithReason },
    { title: 'Type', className: 'col-type roomy', show: kindOf },
    { title: 'Customer or vendor', className: 'spare', show: (template) => template.entity_name ?? '' },
    { title: 'Repeats', className: 'col-type roomy', show: ({ frequency }) => formatFrequency(frequency) },
    { title: 'Next date', className: 'col-date', show: (template) => template.calculated_dates.invoice_date },
    { title: 'Created', className: 'col-number amount spare', show: (template) => template.instances_created },
    { title: 'Amount', className: 'col-amount', leads: true, show: templateAmount },
    { title: 'Status', className: 'col-status', show: statusOrQuestion },
  ],
  nameOf: (template) => template.template_name,
  figures: [
    { title: 'Active', count: ({ active }) => active },
    { title: 'Waiting for you', count: ({ waiting }) => waiting, isBad: true },
  ],
  search: {},
  ids: { body: bodyId },
  // Only the kind goes to the server; the search words are applied here, to what came back. When
  // latest yields nothing, the templates at hand stay, so the list isn't emptied.
  async read(query) {
    const asked = chosenKind ? `${path}?transaction_type=${chosenKind}` : path;
    templates = (await latest(search, request<ListedTemplate[]>('GET', asked))) ?? templates;
    return search(query);
  },
  open: ({ id }) => editMemorizedTransaction(id),
  rowActions: [
    { text: 'Create Now', icon: 'add', run: ({ id }) => createNowFromTemplate(id) },
    { text: 'Edit', icon: 'edit', run: ({ id }) => editMemorizedTransaction(id) },
    {
      text: 'Pause',
      icon: 'clock',
      isOffered: ({ status }) => status === 'active',
      run: ({ id }) => toggleRecurringTransaction(id, true),
    },
    {
      text: 'Resume',
      icon: 'repeat',
      // Asks for anything but active, so that exactly one of Pause and Resume is offered for a
      // template.
      isOffered: ({ status }) => status !== 'active',
      run: ({ id }) => toggleRecurringTransaction(id, false),
    },
    { text: 'Move up', icon: 'up', run: ({ id }) => move(id, -1) },
    { text: 'Move down', icon: 'down', run: ({ id }) => move(id, 1) },
    { text: 'Delete', icon: 'delete', run: ({ id }) => deleteMemorizedTransaction(id) },
  ],
  create: { text: 'Recurring invoice or bill', icon: 'add', run: () => showRecurringTransactionForm() },
  buttons: [
    { text: 'Create what is due', icon: 'repeat', run: processMemorizedTransactionsNow },
    { text: 'Recurring journal entry', icon: 'journal', run: openRecurringEntry, fillsList: true },
  ],
  empty: {
    icon: 'repeat',
    title: 'Nothing is memorized yet',
    text: 'Open an invoice, a bill, a check or any entry that comes again and choose "Memorize". From then on it is created on its day.',
  },
});

/**
 * The order works on the ids of this module's array and not on the table rows, so templates that
 * the search hides keep their place and are sent along when it is saved.
 */
const order = new TemplateOrder(document.getElementById(bodyId)!, {
  ids: () => templates.map(({ id }) => id),
  // Redraws at once from memory, without asking the server, since it runs while a row is being
  // dragged. The ids must be those of templates in the array: an unknown one would leave a hole
  // that search fails on. The current filters are applied again, so a search stays in force.
  arrange(ids) {
    const byId = new Map(templates.map((template) => [template.id, template]));
    templates = ids.map((id) => byId.get(id)!);
    list.show(search(list.readFilters()));
  },
  reload: () => list.load(),
});

/**
 * One handler serves changes to templates, changes to the journal and closed forms, since each can
 * alter next dates, counts or status.
 */
const follow = whileShown(view, () => list.load());
onTemplatesChanged(follow);
onJournalChanged(follow);
// A template moves on after the form that it had filled has saved.
onModalClosed(({ dataset }) => {
  // Only a form that carries the id of a template reloads the list; other dialogs close without a
  // request.
  if (dataset.memorizedId) follow();
});

/**
 * Called without a kind, it also lifts an earlier choice.
 */
export async function loadMemorizedTransactions(kind?: TemplateKind): Promise<void> {
  chosenKind = kind;
  await list.load();
}

export const memDragOver = (event: DragEvent): void => order.dragOver(event);
export const saveMemorizedOrder = (): Promise<void> => order.save();

/**
 * The neighbour is taken from the rows on screen. With A, B, C in order and B hidden by a search,
 * moving C up puts it before A and gives C, A, B. Going by the full order, C would only pass B and
 * seem not to move.
 */
function move(id: number, by: -1 | 1): Promise<void> {
  const shownIds = list.rows.map((template) => template.id);
  return order.move(id, by, shownIds);
}

function search(query: URLSearchParams): ListAnswer<ListedTemplate, Summary> {
  // An empty search splits into one empty word, which every text contains, so all rows stay.
  // Otherwise each word must occur somewhere, in whatever order: "rent check" finds "Check -
  // Rent".
  const words = (query.get('search') ?? '').toLowerCase().split(/\s+/);
  const textOf = (template: ListedTemplate) =>
    `${template.template_name} ${template.entity_name ?? ''} ${kindOf(template)}`.toLowerCase();
  const active = templates.filter(({ status }) => status === 'active');
  // The rows follow the search, but the figures count the whole array, so they don't change while
  // somebody types.
  return {
    rows: templates.filter((template) => words.every((word) => textOf(template).includes(word))),
    summary: { active: active.length, waiting: active.filter((each) => each.missed || each.last_failure).length },
  };
}

function nameWithReason({ template_name: name, last_failure: reason, status }: ListedTemplate): Content {
  // An ended template isn't tried again by itself, so an old reason is left out.
  if (!reason || status !== 'active') return name;
  return html`${name}<small class="text-danger">${reason}</small>`;
}

function statusOrQuestion(template: ListedTemplate): Content {
  const { missed, status } = template;
  // Missed dates take the place of the status only while the template is active. Someone who may
  // not write sees the same count as plain text, without the button.
  if (!missed || status !== 'active') return templateStatus(template);
  const question = `${missed.count} missed`;
  return html`<span class="status status-soon">${
    mayWrite()
      ? html`<button type="button" class="btn-link" @click=${() => askAboutMissed(template)}>${question}…</button>`
      : question
  }</span>`;
}

export async function deleteMemorizedTransaction(id: number): Promise<void> {
  const isGone = await deleteRecord(
    `${path}/${id}`,
    'template',
    'Are you sure you want to delete this memorized transaction?',
    { done: 'Memorized transaction deleted successfully' },
  );
  // Without a deletion nothing has changed, and the lists need no reload.
  if (isGone) templatesChanged();
}

/** Has the server make whatever is due, as it does by itself each hour. */
export async function processMemorizedTransactionsNow(): Promise<void> {
  const work = request<ProcessedNow>('POST', `${path}/process-now`);
  // If the request fails, this line throws, and neither the notice nor the reload below happens.
  // Failed templates don't fail the request: they come back in the answer and turn the notice into
  // a warning.
  const { message, failed } = await showProgress('Processing memorized transactions...', work);
  showNotice(message, failed.length > 0 ? 'warning' : 'success');
  // Tells the journal's listeners, this list among them, so the new dates and counts appear
  // without a separate call.
  journalChanged();
}
