// Everybody who owes something, and the statement that tells each of them what and why.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { localDateStr, todayLocal } from '../../../frame/browser/local-dates.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { OwingCustomer, OwingCustomers } from '../../common/statements.ts';

/**
 * Lists the owing customers with their totals and opens a statement for one of them. The filters
 * serve twice: the list sends them along when it reads, and viewCustomerStatement passes their
 * current values to the statement. fillPeriod runs when the list is shown and gives the two dates
 * a value.
 */
const statementList = mountRecordList<OwingCustomer, OwingCustomers>('customer-statements', {
  records: 'customers',
  columns: [
    { title: 'Customer', show: (customer) => customer.name },
    { title: 'Business', className: 'roomy', show: (customer) => customer.customer_company ?? '' },
    { title: 'Email', className: 'roomy mail-address', show: (customer) => customer.email || '—' },
    { title: 'Open invoices', className: 'col-number roomy', show: (customer) => String(customer.open_invoices) },
    { title: 'Unused', className: 'col-amount roomy', show: (customer) => customer.unused_money },
    { title: 'Owes', className: 'col-amount', leads: true, show: (customer) => customer.outstanding_balance },
  ],
  nameOf: (customer) => customer.name,
  figures: [
    { title: 'Total outstanding', id: 'stmtTotalOutstanding', amount: (summary) => summary.total_outstanding },
    { title: 'Customers', id: 'stmtCustomerCount', count: (summary) => summary.customers.length },
  ],
  filters: html`<select class="form-select" id="stmtType" name="statement_type" aria-label="Statement">
      <option value="">All activity</option><option value="open">What is open</option></select>
    <span class="date-range"><input class="form-input" type="date" id="stmtStartDate" name="start_date" aria-label="From">
      to <input class="form-input" type="date" id="stmtEndDate" name="end_date" aria-label="To"></span>`,
  filtersKeepAll: true,
  // One answer feeds both parts: its customers become the rows, and the whole of it is the summary
  // from which the figures take the total and the number of customers.
  async read(query) {
    const answer = await request<OwingCustomers>('GET', `/api/customer-statements/batch?${query}`);
    return { rows: answer.customers, summary: answer };
  },
  open: viewCustomerStatement,
  rowActions: [{ text: 'View statement', icon: 'eye', reads: true, run: viewCustomerStatement }],
  empty: {
    icon: 'complete',
    title: 'Nobody owes you anything',
    text: 'Customers with open invoices stand here, the largest sum first, each with a statement to print.',
  },
  onShow: fillPeriod,
  ids: { body: 'stmtCustomerTableBody' },
});

/** The year up to today, until the user says otherwise. */
function fillPeriod(): void {
  const today = new Date();
  // A day that does not exist a year earlier rolls over: from February 29, 2024 this gives March
  // 1, 2023.
  const yearAgo = new Date(today.getFullYear() - 1, today.getMonth(), today.getDate());
  // Fills a date only while it is empty, so a period the user has picked survives when the list is
  // shown again.
  field('stmtStartDate').value ||= localDateStr(yearAgo);
  field('stmtEndDate').value ||= todayLocal();
}

async function viewCustomerStatement({ id }: OwingCustomer): Promise<void> {
  const view = await import('./statement-view.ts');
  // The filters are read at the click, so the statement covers the period and type that stand in
  // the fields at that moment.
  await view.viewCustomerStatement(id, statementList.readFilters());
}
