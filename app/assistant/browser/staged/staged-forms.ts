// The forms whose documents can wait as prepared items: how each is read as it stands, and opened again with that.
import { documentTotals, type PricedLine } from '../../../documents/common/totals.ts';
import { customerList, vendorList } from '../../../frame/browser/lists.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import type { StagedPayload } from '../../common/staged.ts';

type Fields = Record<string, any>;

export interface StageableForm {
  modalId: string;
  action: string;
  /** What people call such a document. */
  word: string;
  /** Null for a stored record, and where nothing was filled in. */
  read(): Promise<StagedPayload | null>;
  open(document: Fields): Promise<boolean>;
}

const checks = () => import('../../../checks/browser/checks/check-form.ts');
const invoices = () => import('../../../sales/browser/invoices/invoice-form.ts');
const bills = () => import('../../../purchases/browser/bills/bill-form.ts');
const expenses = () => import('../../../purchases/browser/quick/quick-expense.ts');
const journal = () => import('../../../ledger/browser/journal/journal-form.ts');

export const STAGEABLE_MODALS: readonly StageableForm[] = [
  {
    modalId: 'writeCheckModal',
    action: 'open_check_modal',
    word: 'Check',
    async read() {
      const check = (await checks()).readPreparedCheck();
      return check && readCheck(check);
    },
    open: async (document) => (await checks()).openPreparedCheck(document),
  },
  {
    modalId: 'newInvoiceModal',
    action: 'open_invoice_modal',
    word: 'Invoice',
    async read() {
      const { isNewInvoice, readInvoiceForm } = await invoices();
      return isNewInvoice() ? readDocument(readInvoiceForm(), customerName) : null;
    },
    open: async (document) => (await invoices()).openPreparedInvoice(document as never),
  },
  {
    modalId: 'newBillModal',
    action: 'open_bill_modal',
    word: 'Bill',
    async read() {
      const { isNewBill, readBillForm } = await bills();
      return isNewBill() ? readDocument(readBillForm(), vendorName) : null;
    },
    open: async (document) => (await bills()).openPreparedBill(document as never),
  },
  {
    modalId: 'quickExpenseModal',
    action: 'open_expense_modal',
    word: 'Expense',
    async read() {
      const document = (await expenses()).readDraftedExpense();
      const { amount, account_id, description } = document;
      return amount || account_id || description
        ? { document: { ...document }, amount: Number(amount), memo: description }
        : null;
    },
    open: async (document) => (await expenses()).openDraftedExpense(document as never),
  },
  {
    modalId: 'generalJournalModal',
    action: 'open_transaction_modal',
    word: 'Journal entry',
    async read() {
      const entry = (await journal()).readPreparedEntry();
      if (!entry || entry.entries.length === 0) return null;
      const cents = entry.entries.reduce((sum, { debit }) => sum + (toCents(debit) ?? 0), 0);
      return { document: { ...entry }, amount: centsToNumber(cents), memo: entry.description };
    },
    open: async (document) => (await journal()).openGeneralJournalModal(document as never),
  },
];

/** With its lines, it can be approved as it stands. Tax is posted by the form alone. */
function readCheck(check: Fields): StagedPayload | null {
  const { entries = [], tax_code_id, entity_name: vendor_name, description, ...header } = check;
  const bankLine = entries.at(-1) as Fields;
  const amount = Number(bankLine.credit);
  if (!amount && !vendor_name) return null;
  const [expense] = entries.slice(0, -1) as Fields[];
  return {
    transaction_date: header.transaction_date,
    reference_number: header.reference_number,
    vendor_name,
    entity_name: vendor_name,
    entity_type: header.entity_type,
    entity_id: header.entity_id,
    amount,
    memo: description,
    description: description ?? (vendor_name ? `Check to ${vendor_name}` : 'Check'),
    expense_account_name: expense?.account_name ?? null,
    ...(!tax_code_id && { entries }),
    document: check,
  };
}

function readDocument(document: Fields, nameOf: (document: Fields) => string | undefined): StagedPayload | null {
  const party = nameOf(document) ?? null;
  const lines: PricedLine[] = document.items;
  if (!party && lines.length === 0) return null;
  const { totalCents } = documentTotals(lines, document.tax_rate, toCents(document.discount_amount) ?? 0);
  const named = { ...document, customer_name: party ?? undefined, vendor_name: party ?? undefined };
  return {
    document: named,
    vendor_name: party,
    entity_name: party,
    amount: centsToNumber(totalCents),
    memo: document.notes || null,
  };
}

const customerName = ({ customer_id: id }: Fields) =>
  customerList.current().find((customer) => customer.id === Number(id))?.customer_name;
const vendorName = ({ vendor_id: id }: Fields) =>
  vendorList.current().find((vendor) => vendor.id === Number(id))?.vendor_name;
