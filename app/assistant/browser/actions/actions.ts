// Opens one of the program's own forms already filled in, for the user to review and save. Nothing here saves anything.
import type { PreparedCheck } from '../../../checks/browser/checks/check-form.ts';
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { findView } from '../../../frame/browser/entries.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { onCompanyChanged, onSignedOut } from '../../../frame/browser/state.ts';
import { unsavedChanges } from '../../../frame/browser/unsaved-changes.ts';
import { showContent } from '../../../frame/browser/view.ts';
import type { StagedItem, StagedPayload } from '../../common/staged.ts';
import { STAGEABLE_MODALS } from '../staged/staged-forms.ts';
import { markModalAsAIStaged, markStaged } from '../staged/staging.ts';
import { smartFillModal } from './smart-fill.ts';

/**
 * `type` is `navigate_to`, the action of an entry in `STAGEABLE_MODALS`, or a key of
 * `recordForms`. What `prefill` has to hold depends on it: a section to go to, a whole document,
 * or single values by field name.
 */
export interface AIAction {
  type: string;
  prefill?: StagedPayload;
  /** The prepared item that the form completes. */
  item?: Pick<StagedItem, 'id' | 'request_key'>;
}

/** Records that are filled field by field. */
const recordForms: Record<string, { view: string; modalId: string; open(): Promise<boolean> }> = {
  create_account: {
    view: 'accounts',
    modalId: 'newAccountModal',
    // The form's module loads when it is first needed. An answer of false ends the action before
    // anything is filled in.
    open: async () => (await import('../../../ledger/browser/accounts/account-form.ts')).openNewAccountModal(),
  },
  create_customer: {
    view: 'customers',
    modalId: 'newCustomerModal',
    open: async () => (await import('../../../parties/browser/customer-form.ts')).openNewCustomerModal(),
  },
  create_vendor: {
    view: 'vendors',
    modalId: 'newVendorModal',
    open: async () => (await import('../../../parties/browser/vendor-form.ts')).openNewVendorModal(),
  },
};

/**
 * The latest action whose form did open. There is room for one, so the next takes its place.
 */
let aiLastStagedAction: AIAction | null = null;

// A prepared action belongs to the company and the user it was made for. It is dropped when either
// goes, or the button would open it over another company's books.
for (const follow of [onCompanyChanged, onSignedOut])
  follow(() => {
    aiLastStagedAction = null;
    updateStagedActionButton();
  });

/**
 * Sends an action down one of three ways: to a view, to a document form that takes its values
 * while opening, or to a record form that is opened first and filled afterwards.
 */
export async function executeAIAction(action: AIAction): Promise<void> {
  const { type, prefill = {}, item } = action;
  // Going to a view prepares nothing, so an action that can be reopened stays as it is.
  if (type === 'navigate_to') {
    await navigateToSection(String(prefill.section));
    return;
  }
  const form = STAGEABLE_MODALS.find((each) => each.action === type);
  const isOpen = form ? await openDocument(form, prefill, item) : await openRecord(type, prefill, item);
  // The action was unknown or its form did not open. The button then keeps pointing at the earlier
  // action.
  if (!isOpen) return;
  aiLastStagedAction = action;
  updateStagedActionButton();
  showNotice('AI has staged an action for your review', 'info');
}

type Form = (typeof STAGEABLE_MODALS)[number];

async function openDocument(form: Form, prefill: StagedPayload, item: AIAction['item']): Promise<boolean> {
  // A complete document is used as it stands. Only without one is it put together from the single
  // figures.
  const document = prefill.document ?? documentOf(form.action, prefill);
  if (!(await form.open(document))) return false;
  const modal = window.document.getElementById(form.modalId)!;
  if (item) markStaged(modal, item);
  else markModalAsAIStaged(form.modalId);
  return true;
}

/** Of an item that names only its main figures, such as one that another program has prepared. */
function documentOf(action: string, prefill: Record<string, any>): Record<string, unknown> {
  const { amount, memo, vendor_name, entity_name, expense_account_id, bank_account_id, items = [] } = prefill;
  const day = prefill.transaction_date ?? todayLocal();
  if (action === 'open_check_modal') return { ...buildCheckDraftFromPrefill(prefill) };
  if (action === 'open_expense_modal')
    return {
      account_id: expense_account_id,
      payment_account_id: bank_account_id,
      amount,
      date: day,
      description: memo,
    };
  // The same party goes in under both names, so one object serves the forms for customers and
  // those for vendors.
  const party = vendor_name ?? entity_name;
  const named = { customer_name: party, vendor_name: party, notes: memo };
  // Later entries win: the day stands in for each date that is not given, and the prefill's own
  // values replace these defaults. A bill with only `vendor_name: 'Acme'` and `due_date:
  // '2030-05-01'` keeps that due date, is dated today, and has an empty list of items.
  return {
    invoice_date: day,
    bill_date: day,
    due_date: day,
    transaction_date: day,
    entries: [],
    ...named,
    ...prefill,
    items,
  };
}

/**
 * Makes the lines of a check from an amount and two accounts where they are not given. With the
 * amount '100', expense account 7 and bank account 3 it debits 7 and credits 3 with 100 each, so
 * the entry balances.
 */
export function buildCheckDraftFromPrefill(prefill: Record<string, any>): PreparedCheck {
  const { amount, memo, vendor_name, expense_account_id, bank_account_id } = prefill;
  const given = Array.isArray(prefill.entries) ? [...prefill.entries] : [];
  // Text that is no number counts as 0, which keeps NaN out of the lines.
  const figure = Number.parseFloat(amount) || 0;
  const rebuilt = [
    ...(expense_account_id ? [{ account_id: expense_account_id, debit: figure, credit: 0, memo: memo ?? '' }] : []),
    ...(bank_account_id ? [{ account_id: bank_account_id, debit: 0, credit: figure }] : []),
  ];
  // Two or more given lines are kept. With fewer, and an amount, they give way to the rebuilt
  // ones, since one line alone cannot balance. The description falls back from its own text to the
  // memo, then to "Check to Acme", then to "Check".
  return {
    transaction_date: prefill.transaction_date || todayLocal(),
    reference_number: prefill.reference_number || '',
    description: prefill.description || memo || (vendor_name ? `Check to ${vendor_name}` : 'Check'),
    entity_name: prefill.entity_name || vendor_name || '',
    entries: given.length < 2 && amount ? rebuilt : given,
  };
}

async function openRecord(type: string, prefill: StagedPayload, item: AIAction['item']): Promise<boolean> {
  // Asks for an own key, so that a type such as `constructor` does not find what every object
  // inherits.
  const form = Object.hasOwn(recordForms, type) ? recordForms[type]! : null;
  if (!form) {
    console.warn('The assistant knows no such action:', type);
    return false;
  }
  await showContent(form.view);
  // The check for unsaved changes has to come before `open`, while whatever the user has typed
  // into this form is still there. If either says no, nothing is filled in.
  if (!(await unsavedChanges.checkBeforeClose(form.modalId)) || !(await form.open())) return false;
  const modal = document.getElementById(form.modalId)!;
  await smartFillModal(modal, prefill);
  if (item) markStaged(modal, item);
  else markModalAsAIStaged(form.modalId);
  return true;
}

async function navigateToSection(section: string): Promise<void> {
  // A prefill without a section arrives here as the text "undefined" and ends in the warning as
  // well.
  if (!findView(section)) {
    showNotice(`Unknown section: ${section}`, 'warning');
    return;
  }
  await showContent(section);
}

/** The way back to a form that was closed too early, in the head of the chat. */
function updateStagedActionButton(): void {
  const place = document.querySelector('.ai-chat-actions');
  const button = document.getElementById('aiStagedActionBtn');
  if (!aiLastStagedAction) button?.remove();
  // A button that is already there can stay, because its handler reads the latest action when it
  // is clicked. Without the head of the chat on the page there is nowhere to put one.
  if (!place || button || !aiLastStagedAction) return;
  const reopen = () => aiLastStagedAction && executeAIAction(aiLastStagedAction);
  place.prepend(
    drawInto<HTMLElement>(
      place,
      html`<button type="button" id="aiStagedActionBtn" class="btn btn-small" title="Reopen the staged action" @click=${reopen}>Reopen</button>`,
    ),
  );
}
