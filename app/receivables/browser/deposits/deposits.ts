// What was taken to the bank, and what still waits.

import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { onJournalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { ListedDeposit, WaitingPayment } from '../../common/deposits.ts';
import { deleteDeposit } from './deposit-actions.ts';

/**
 * Loads the form on first use; later calls get the same module, and with it the same mounted form
 * and state.
 */
const depositForm = () => import('./deposit-form.ts');

/**
 * `amount` is in dollars, not cents, ready to be shown as a figure.
 */
interface Waiting {
  count: number;
  amount: number;
}

// The list also follows changes to the journal, as a deposit or a payment can change from other
// views.
mountRecordList<ListedDeposit, Waiting>('bank-deposits', {
  records: 'deposits',
  follows: [onJournalChanged],
  columns: [
    { title: 'Number', className: 'col-number', show: (deposit) => deposit.deposit_number },
    { title: 'Bank account', show: (deposit) => deposit.bank_account_name },
    { title: 'Date', className: 'col-date', show: (deposit) => deposit.deposit_date },
    { title: 'Memo', className: 'roomy', show: (deposit) => deposit.memo ?? '' },
    {
      title: 'Payments',
      className: 'col-number roomy',
      show: (deposit) => String(deposit.payment_count),
    },
    { title: 'Amount', className: 'col-amount', leads: true, show: (deposit) => deposit.total_amount },
  ],
  nameOf: (deposit) => deposit.deposit_number,
  figures: [
    { title: 'Waiting to be deposited', amount: (waiting) => waiting.amount },
    { title: 'Payments waiting', count: (waiting) => waiting.count },
  ],
  // Takes no query: all deposits are read at once. The figures describe the money that still
  // waits, not the deposits in the rows, hence the two further requests.
  async read() {
    const [rows, payments, receipts] = await Promise.all([
      request<ListedDeposit[]>('GET', '/api/bank-deposits'),
      request<WaitingPayment[]>('GET', '/api/payments/undeposited'),
      request<WaitingPayment[]>('GET', '/api/sales-receipts/undeposited'),
    ]);
    const waiting = [...payments, ...receipts];
    // Summed in cents and turned back at the end: a payment of 98.00 and a receipt of 40.50 make
    // 13850 cents, shown as 138.50 with a count of 2.
    const cents = waiting.reduce((sum, payment) => sum + (toCents(payment.payment_amount) ?? 0), 0);
    return { rows, summary: { count: waiting.length, amount: centsToNumber(cents) } };
  },
  // With an id the form opens that deposit; the button for a new one calls the same function
  // without an id.
  open: async ({ id }) => (await depositForm()).openBankDepositModal(id),
  rowActions: [{ text: 'Delete', icon: 'delete', run: async (deposit) => void (await deleteDeposit(deposit)) }],
  create: { text: 'New deposit', icon: 'add', run: async () => (await depositForm()).openBankDepositModal() },
  empty: {
    icon: 'deposit',
    title: 'No deposits yet',
    text: 'Checks and cash wait in Undeposited Funds. Take them to the bank here, as the one amount that its statement will show.',
  },
});
