// The templates for invoices and bills by themselves, to be set up and created without further forms.
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import { onTemplatesChanged } from '../changes.ts';
import { editRecurringTransaction, showRecurringTransactionForm } from './recurring-form.ts';
import { createRecurringNow, deleteRecurringTransaction, toggleRecurringTransaction } from './template-actions.ts';
import { formatFrequency, templateAmount, templateStatus } from './template-words.ts';

/**
 * Shows the templates for invoices and bills in a dialog, with actions to create, edit, pause,
 * resume and delete them. The list is read anew at each opening, and again when templates change
 * while the dialog is open. Rows hand their template's id to the form or to the template actions,
 * and those that change a template report it through templatesChanged, which brings the control
 * back here.
 */
const modalId = 'recurringTransactionModal';

mountModal({
  id: modalId,
  title: 'Recurring transactions',
  size: 'large',
  body: html`<div id="recurringTransactionList"></div>`,
  footer: html`<button type="button" class="btn btn-primary writes" @click=${() => showRecurringTransactionForm()}>
      ${icon('add')}New recurring transaction</button>
    <span class="spacer"></span><button type="button" class="btn btn-quiet" data-close>Close</button>`,
  // Wrapped in a function because `list` is declared further down: naming list.load directly would
  // fail while the module is loading.
  onOpen: () => list.load(),
});

const isActive = ({ status }: ListedTemplate) => status === 'active';

/**
 * Needs the element from the dialog's body, so it must come after mountModal.
 */
const list = new RecordList<ListedTemplate>(document.getElementById('recurringTransactionList')!, {
  records: 'recurring transactions',
  columns: [
    { title: 'Template', show: (template) => template.template_name },
    { title: 'Repeats', className: 'col-number roomy', show: ({ frequency }) => formatFrequency(frequency) },
    { title: 'Next date', className: 'col-date', show: (template) => template.calculated_dates.invoice_date },
    { title: 'Amount', className: 'col-amount', leads: true, show: templateAmount },
    { title: 'Status', className: 'col-status', show: templateStatus },
  ],
  nameOf: (template) => template.template_name,
  async read() {
    const templates = await request<ListedTemplate[]>('GET', '/api/memorized-transactions');
    // The address answers with templates of other kinds too; they are dropped here.
    return { rows: templates.filter(({ transaction_type: kind }) => kind === 'invoice' || kind === 'bill') };
  },
  open: ({ id }) => editRecurringTransaction(id),
  rowActions: [
    {
      text: 'Create Now',
      icon: 'add',
      // Sends along the date shown in the row, as the date that the user expects the document to
      // have.
      run: ({ id, calculated_dates: next }) => createRecurringNow(id, next.invoice_date),
    },
    { text: 'Edit', icon: 'edit', run: ({ id }) => editRecurringTransaction(id) },
    { text: 'Pause', icon: 'clock', isOffered: isActive, run: ({ id }) => toggleRecurringTransaction(id, true) },
    {
      text: 'Resume',
      icon: 'repeat',
      // Whatever isn't active can be resumed, so each row offers either this or Pause.
      isOffered: (template) => !isActive(template),
      // The flag tells how the template stands now, not what it shall become: false makes the
      // action send the status "active", true sends "ended".
      run: ({ id }) => toggleRecurringTransaction(id, false),
    },
    {
      text: 'Delete',
      icon: 'delete',
      run: ({ id, template_name: name }) => deleteRecurringTransaction(id, name),
    },
  ],
  empty: { icon: 'repeat', title: 'Nothing recurs yet', text: 'Set up an invoice or a bill that comes again.' },
});

onTemplatesChanged(() => {
  // A closed dialog needs no reload, since opening it reads the list anyway.
  if (isModalOpen(modalId)) void list.load();
});

export const openRecurringTransactionModal = (): Promise<boolean> => openModal(modalId);
