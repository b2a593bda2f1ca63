// Clients' money on its way in and out. The server refuses whatever would take more than a client has.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, selectOf } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { ComboSelect, fillWhenRead } from '../../../frame/browser/inputs/combo-select.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { offerPdf } from '../../../frame/browser/pdf-window.ts';
import { accountPicker, customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { sumCents, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import {
  amountField,
  amountOf,
  dateField,
  dayOf,
  formFoot,
  idOf,
  labelled,
  pickerField,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import type { ListedMatter } from '../../common/matters.ts';
import { openStatuses } from '../../common/matters.ts';
import type { TrustBalance, TrustPosted } from '../../common/trust.ts';
import { mattersChanged } from '../changes.ts';
import { matterLabel } from '../kit.ts';
import { activeAccount, chooseAccount, readTrustAccounts } from './active-account.ts';
import { pickOperatingAccount } from './operating-account.ts';

/**
 * The empty value means money held for the client without a matter. It is the first option of
 * every matter select in these forms, and the only one until a client's matters have been read.
 */
const clientLevel = html`<option value="">(client level — no specific matter)</option>`;
const matterField = (id: string) =>
  labelled('Matter', html`<select class="form-select" id=${id}>${clientLevel}</select>`, 'trust-holding-level');

/** Fills a select with the client's open matters. */
export async function matterOptionsFor(customerId: number | null, selectId: string): Promise<void> {
  // The form may be gone by the time a client's change arrives; then there is nothing to fill.
  const select = document.getElementById(selectId);
  if (!select) return;
  // Back to client level before reading, so that no matter of the previously chosen client can be
  // picked while the request is under way.
  draw(select, clientLevel);
  // Without a client there is no request, but the empty list still takes the same way through
  // latest as a real reading would. The statuses go out as one value: prospective,active,on_hold.
  const reading: Promise<ListedMatter[]> = customerId
    ? request('GET', `/api/matters?customer_id=${customerId}&status=${openStatuses.join(',')}`)
    : Promise.resolve([]);
  // A failed request counts as no matters. The select then offers client level alone, and the form
  // stays usable.
  const matters = await latest(
    select,
    reading.catch(() => []),
  );
  if (!matters) return;
  draw(select, [
    clientLevel,
    ...matters.map((matter) => html`<option value=${matter.id}>${matterLabel(matter)}</option>`),
  ]);
}

/** Sends a posting of clients' money; null when the user would rather not. */
async function post<Posted extends object = TrustPosted>(
  kind: string,
  requestKey: string,
  body: object,
): Promise<Posted | null> {
  // The active account is looked up at the moment of sending. The body is spread after it, so a
  // trust_account_id in the body would win, while request_key comes last and can't be overridden.
  // The key comes from the form and is handed through unchanged.
  const posting = { trust_account_id: await activeAccount(), ...body, request_key: requestKey };
  return saveToBooks<Posted>('POST', `/api/trust/${kind}`, posting);
}

/** False keeps the form open, with the notice of what is missing. */
function missing(sentence: string): false {
  // The forms return this value straight from their submit handler, so one line both tells the
  // user and stops the sending.
  showNotice(sentence, 'error');
  return false;
}

/**
 * The promise from openModal is kept, not awaited, because the client and matter selects have to
 * be wired up while the form is open. Only then is it handed to the caller.
 */
export async function lfOpenDeposit(): Promise<boolean> {
  const body = html`${pickerField('Client', 'lfDepCustomer')}${matterField('lfDepMatter')}
    <div class="form-grid">${amountField('Amount', 'lfDepAmount', true)}${dateField('Date', 'lfDepDate')}
      ${textField('Source of funds', 'lfDepSource', 'Client wire, settlement check…')}${textField('Reference / check #', 'lfDepRef')}</div>
    ${textField('Memo', 'lfDepMemo', 'Retainer per engagement letter')}`;
  const opened = vxUi.openModal(
    'Trust Deposit (Retainer Received)',
    body,
    formFoot('Record Deposit'),
    false,
    async (key) => {
      // Checks run from the top of the form down and stop at the first gap, so the user sees one
      // complaint at a time and nothing is sent before all have passed.
      if (!idOf('lfDepCustomer')) return missing('Select a client');
      if (!hasAmount('lfDepAmount')) return complainAbout(field('lfDepAmount'), 'Enter an amount');
      const posted = await post('deposit', key, {
        ...{ customer_id: idOf('lfDepCustomer'), matter_id: idOf('lfDepMatter'), amount: amountOf('lfDepAmount') },
        ...{ entry_date: dayOf('lfDepDate'), source_of_funds: textOf('lfDepSource') },
        ...{ reference_number: textOf('lfDepRef'), memo: textOf('lfDepMemo') },
      });
      // Null means that the user called the posting off. False leaves the form open with what was
      // typed; running to the end without a value lets it close.
      if (!posted) return false;
      showNotice(
        `Deposit recorded — client now holds ${formatCurrency(posted.client_trust_balance)} in trust`,
        'success',
      );
    },
  );
  followClient('lfDepCustomer', 'lfDepMatter');
  return opened;
}

/** Says whose the money is that the account held before each client had a ledger here. */
export async function lfOpenAdjustment(): Promise<boolean> {
  const body = html`<p class="field-hint">Corrects a client's ledger without moving money: for what the account held already when it became a trust account, and for mistakes between clients. Amounts below zero take from the client.</p>
    ${pickerField('Client', 'lfAdjCustomer')}${matterField('lfAdjMatter')}
    <div class="form-grid">${amountField('Amount', 'lfAdjAmount', true)}${dateField('Date', 'lfAdjDate')}</div>
    ${labelled('Reason', html`<input class="form-input" id="lfAdjMemo" autocomplete="off" required placeholder="Balance brought over from the old ledger">`)}`;
  // Goes the same way as a deposit, but without hasAmount: that test refuses everything below
  // zero, and an adjustment of -50.00 is a proper way to take money from a client's ledger.
  const opened = vxUi.openModal('Trust Adjustment', body, formFoot('Record Adjustment'), false, async (key) => {
    if (!idOf('lfAdjCustomer')) return missing('Select a client');
    const posted = await post('adjustment', key, {
      ...{ customer_id: idOf('lfAdjCustomer'), matter_id: idOf('lfAdjMatter'), amount: amountOf('lfAdjAmount') },
      ...{ entry_date: dayOf('lfAdjDate'), memo: textOf('lfAdjMemo') },
    });
    if (!posted) return false;
    showNotice(`Recorded — client trust balance now ${formatCurrency(posted.client_trust_balance)}`, 'success');
  });
  followClient('lfAdjCustomer', 'lfAdjMatter');
  return opened;
}

/**
 * Used where any client may be chosen, as for deposits and adjustments. Money going out uses
 * offerHolders instead. Both ids must already be on the page when this runs.
 */
function followClient(clientId: string, matterId: string): void {
  const select = selectOf(clientId);
  customerPicker(select, { placeholder: 'Select a client' });
  // The client is read when the change happens, not when the listener is attached; a cleared
  // client gives the matter select back its client level.
  select.addEventListener('change', () => void matterOptionsFor(idOf(clientId), matterId));
}

/**
 * An amount that can't be read counts as 0, so empty, 0 and -5 all fail, and 0.01 passes.
 */
const hasAmount = (id: string) => (readAmountField(field(id)) ?? 0) > 0;

/** Offers whoever has money in the account, also clients who aren't active any more: it can only leave from there. */
async function offerHolders(selectId: string): Promise<void> {
  // The combo box is attached before the clients are read, so the field is in place while the
  // request is still running.
  const select = selectOf(selectId);
  ComboSelect.attach(select, { placeholder: 'Select a client' });
  await fillWhenRead(select, readHolders());
}

/**
 * Balances come as one row for each client and matter, so they are added up per client before
 * anything is offered. A client with 300.00 at client level and 200.00 for a matter appears once,
 * with 500.00. One whose rows come to zero or less is left out.
 */
async function readHolders(): Promise<TemplateResult[]> {
  const rows = await request<TrustBalance[]>('GET', `/api/trust/balances?trust_account_id=${await activeAccount()}`);
  // A group has at least one row, which is why the first can be taken without a check; it supplies
  // the client's id and name. Its own balance covers just that row, so later steps must use cents.
  const clients = [...Map.groupBy(rows, (row) => row.customer_id).values()]
    .map((held) => ({ ...held[0]!, cents: sumCents(held.map((row) => row.balance)) }))
    .filter((client) => client.cents > 0);
  // The empty option doubles as the explanation when nobody holds money, so the list is never
  // without an entry.
  const none = clients.length > 0 ? 'Select a client' : 'No client has money in this account';
  return [
    html`<option value="">${none}</option>`,
    ...clients.map(
      (client) =>
        html`<option value=${client.customer_id}>${client.customer_name} — ${formatCurrency(client.cents / 100)}</option>`,
    ),
  ];
}

/**
 * The fields that the invoice picker needs. The balance due stays text here and travels in the
 * option's data-due until proposeAmount turns it into cents.
 */
interface UnpaidInvoice {
  id: number;
  invoice_number: string;
  balance_due: string;
}

/**
 * Choices build on each other: the client's change loads the invoices and the sum held, the
 * invoice's change proposes an amount, and payInvoice sends the result.
 */
export async function lfOpenDrawdown(): Promise<boolean> {
  const body = html`<p class="field-hint">Draws a client's trust money to pay <em>their own</em> invoice — the invoice picker enforces the no-co-mingling rule, and the client notice is generated automatically.${vxUi.tip('trust-drawdown')}</p>
    ${pickerField('Client', 'lfDdCustomer')}
    ${labelled('Unpaid invoice', html`<select class="form-select" id="lfDdInvoice" @change=${proposeAmount}><option value="">— Select client first —</option></select>`)}
    <div class="form-grid"><div>${amountField('Amount', 'lfDdAmount', true)}<span class="field-hint" id="lfDdHint"></span></div>
      ${dateField('Date', 'lfDdDate')}</div>
    ${pickerField('Deposit to (operating)', 'lfDdOperating')}
    ${labelled(
      'Client notice via',
      html`<select class="form-select" id="lfDdNotice"><option value="email">Email</option><option value="mail">Mail</option>
        <option value="portal">Portal</option><option value="in_person">In person</option></select>`,
      'client-notice',
    )}
    ${textField('Memo', 'lfDdMemo')}`;
  const foot = formFoot('Transfer & Apply Payment');
  const opened = vxUi.openModal('Pay Invoice from Trust', body, foot, false, payInvoice);
  pickOperatingAccount('lfDdOperating');
  // Attached before the clients are offered, so that the very first choice already loads invoices.
  field('lfDdCustomer').addEventListener('change', () => void loadInvoices());
  await offerHolders('lfDdCustomer');
  return opened;
}

/** What the chosen client has in the account, in cents. */
let heldCents = 0;

/**
 * Fills the invoice select and sets heldCents, which proposeAmount relies on. The client is read
 * once at the start, so both requests ask about the same one even if the field changes meanwhile.
 */
async function loadInvoices(): Promise<void> {
  const select = field('lfDdInvoice');
  const customerId = idOf('lfDdCustomer');
  // The old options go at once, so that an invoice of the former client can't be submitted while
  // the new ones load.
  draw(select, html`<option value="">${customerId ? 'Loading…' : '— Select client first —'}</option>`);
  if (!customerId) return;
  const account = await activeAccount();
  // Invoices and balances are awaited together, because the invoices may only be offered once
  // heldCents fits the same client. If either request fails, neither answer is used.
  const answers = await latest(
    select,
    Promise.all([
      request<UnpaidInvoice[]>('GET', `/api/customers/${customerId}/unpaid-invoices`),
      request<TrustBalance[]>('GET', `/api/trust/balances?trust_account_id=${account}&customer_id=${customerId}`),
    ]),
  );
  if (!answers) return;
  const [invoices, balances] = answers;
  // Adds client level and all matters together. With 300.00 and 200.00 this is 50000, and the hint
  // says 500.00.
  heldCents = sumCents(balances.map((row) => row.balance));
  document.getElementById('lfDdHint')!.textContent =
    `Client holds ${formatCurrency(heldCents / 100)} in this trust account.`;
  // Drawn last, after heldCents is set, since choosing one of these options reads it.
  draw(select, [
    html`<option value="">${invoices.length > 0 ? '— Select —' : 'No unpaid invoices for this client'}</option>`,
    ...invoices.map(
      (invoice) =>
        html`<option value=${invoice.id} data-due=${invoice.balance_due}>${invoice.invoice_number} — due ${formatCurrency(invoice.balance_due)}</option>`,
    ),
  ]);
}

/**
 * Proposes the smaller of what is due and what is held: 1200.00 due with 800.00 held gives 80000
 * cents, while 500.00 due gives 50000. With nothing held the full amount due is written. The
 * placeholder option has no data-due, and a null leaves the amount as it is.
 */
function proposeAmount({ target }: Event): void {
  const due = toCents((target as HTMLSelectElement).selectedOptions[0]?.dataset.due);
  if (due !== null) writeAmountField(field('lfDdAmount'), heldCents > 0 ? Math.min(due, heldCents) : due);
}

/**
 * The client isn't checked or sent: invoices can be chosen only after a client, and the invoice's
 * id goes to the server.
 */
async function payInvoice(key: string): Promise<unknown> {
  if (!idOf('lfDdInvoice')) return missing('Select an invoice');
  if (!idOf('lfDdOperating')) return missing('Select the operating account');
  if (!hasAmount('lfDdAmount')) return complainAbout(field('lfDdAmount'), 'Enter an amount');
  // Read once before sending, so the notice names the very amount that was posted.
  const amount = amountOf('lfDdAmount');
  const posted = await post<TrustPosted & { notice_pdf_url?: string }>('transfer-to-operating', key, {
    ...{ invoice_id: idOf('lfDdInvoice'), operating_account_id: idOf('lfDdOperating'), amount },
    ...{ entry_date: dayOf('lfDdDate'), notice_method: field('lfDdNotice').value, memo: textOf('lfDdMemo') },
  });
  if (!posted) return false;
  const left = formatCurrency(posted.client_trust_balance);
  showNotice(
    `Transferred ${formatCurrency(amount)} from trust and applied to the invoice. Client trust balance: ${left}.`,
    'success',
  );
  // Not awaited, so the form can close while the question about the notice is still open.
  if (posted.notice_pdf_url)
    void offerPdf(
      posted.notice_pdf_url,
      'Transfer complete. Open the client notice PDF now? (Required by several state bars — send it to the client.)',
    );
}

/**
 * One form for two ways out. The type decides the wording, whether there is a payee field, and the
 * address: refund_to_client posts to refund, disbursement to disbursement.
 */
export async function lfOpenOutflow(type: 'refund_to_client' | 'disbursement'): Promise<boolean> {
  const isRefund = type === 'refund_to_client';
  const hint = isRefund
    ? 'Returns remaining trust money to the client — the usual last step before closing a matter.'
    : html`Pays a third party (court, expert, settlement payee) directly from the client's trust funds.${vxUi.tip('trust-disbursement')}`;
  // Built either way but placed in the form for a disbursement only, as a refund goes to the
  // client.
  const payee = html`<input class="form-input" id="lfOfPayee" autocomplete="off" required placeholder="County Clerk, Dr. Expert…">`;
  const body = html`<p class="field-hint">${hint}</p>${pickerField('Client', 'lfOfCustomer')}${matterField('lfOfMatter')}
    ${isRefund ? '' : labelled('Payee', payee)}
    <div class="form-grid">${amountField('Amount', 'lfOfAmount', true)}${dateField('Date', 'lfOfDate')}
      ${textField('Check #', 'lfOfCheck')}${textField('Memo', 'lfOfMemo')}</div>`;
  const title = isRefund ? 'Refund Trust Balance to Client' : 'Trust Disbursement to Third Party';
  const foot = formFoot(isRefund ? 'Record Refund' : 'Record Disbursement');
  const opened = vxUi.openModal(title, body, foot, false, async (key) => {
    if (!idOf('lfOfCustomer')) return missing('Select a client');
    if (!hasAmount('lfOfAmount')) return complainAbout(field('lfOfAmount'), 'Enter an amount');
    // A refund sends null as payee without reading the field, because its form has no lfOfPayee to
    // read.
    const posted = await post(isRefund ? 'refund' : 'disbursement', key, {
      ...{ customer_id: idOf('lfOfCustomer'), matter_id: idOf('lfOfMatter'), amount: amountOf('lfOfAmount') },
      ...{ entry_date: dayOf('lfOfDate'), payee: isRefund ? null : textOf('lfOfPayee') },
      ...{ check_number: textOf('lfOfCheck'), memo: textOf('lfOfMemo') },
    });
    if (!posted) return false;
    showNotice(`Recorded — client trust balance now ${formatCurrency(posted.client_trust_balance)}`, 'success');
  });
  // Wired by hand rather than through followClient, which would attach a picker of customers where
  // offerHolders is to offer those with money in the account.
  field('lfOfCustomer').addEventListener('change', () => void matterOptionsFor(idOf('lfOfCustomer'), 'lfOfMatter'));
  await offerHolders('lfOfCustomer');
  return opened;
}

export function lfOpenTrustSetup(): Promise<boolean> {
  const body = html`<p class="field-hint">Pick the bank account that holds client money. It becomes a trust account, with the offsetting "Funds Held in Trust" liability — the account's full balance always belongs to clients, never the firm.${vxUi.tip('iolta-trust')}</p>
    ${pickerField('Bank account', 'lfTsAccount')}
    <div class="form-grid">${labelled('State bar (2-letter)', html`<input class="form-input" id="lfTsState" maxlength="2" placeholder="NY" autocomplete="off">`, 'bar-state')}
      ${textField('Bank account # (last 4 ok)', 'lfTsNumber', '…1234')}</div>`;
  const opened = vxUi.openModal('Set Up Trust (IOLTA) Account', body, formFoot('Flag as Trust Account'), false, setUp);
  // Offers bank accounts that aren't trust accounts yet. An account passes unless is_active is
  // exactly false, so one without that field is offered too.
  accountPicker(selectOf('lfTsAccount'), {
    placeholder: '— Select —',
    where: (account) => account.is_bank_account && account.is_active !== false && !account.is_trust_account,
  });
  return opened;
}

/**
 * The steps after the request have an order: the cached account list is dropped because the
 * account's kind has changed, the new account becomes the active one, and the trust accounts are
 * read again. Only then does mattersChanged tell the views that follow it, among them the
 * workspace, so they redraw from the new state.
 */
async function setUp(): Promise<unknown> {
  if (!idOf('lfTsAccount')) return missing('Select a bank account');
  const { account_id } = await request<{ account_id: number }>('POST', '/api/trust/accounts', {
    ...{ account_id: idOf('lfTsAccount'), trust_regulatory_state: textOf('lfTsState') },
    trust_bank_account_number: textOf('lfTsNumber'),
  });
  showNotice('Trust account ready — "Funds Held in Trust" liability created', 'success');
  accountList.invalidate();
  chooseAccount(account_id);
  await readTrustAccounts();
  void mattersChanged();
}
