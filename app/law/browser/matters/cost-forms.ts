// Costs that the firm has paid for a case, and what the case settles for.
import { deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, selectOf } from '../../../frame/browser/form.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { readAmountField, writeAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { ComboSelect, fillWhenRead } from '../../../frame/browser/inputs/combo-select.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { offerPdf } from '../../../frame/browser/pdf-window.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, sumPercentages } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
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
import type { Recovery } from '../../common/billing.ts';
import type { MatterDetail } from '../../common/matters.ts';
import type { TrustAccount } from '../../common/trust.ts';
import { mattersChanged } from '../changes.ts';
import { pickOperatingAccount } from '../trust/operating-account.ts';

/**
 * The part of a bill that the picker shows. Number and vendor can be missing, and the amount
 * arrives as text.
 */
interface OfferedBill {
  id: number;
  bill_number: string | null;
  vendor_name: string | null;
  total_amount: string;
  bill_date: string;
}

/**
 * The dialog has to be drawn first, since the steps after it look up its fields by id. The bills
 * are read only then, so the dialog appears at once with a line that says they are loading.
 */
export async function lfOpenTagCost(matterId: number): Promise<boolean> {
  const body = html`<p class="field-hint">Enter the bill the firm paid (court filing fee, expert invoice, copies) in Vendor Hub as usual, then tag it here. <strong>Hard costs</strong> pass through to the client at cost; <strong>soft costs</strong> (in-house copies, postage) can carry your firm's markup.${vxUi.tip('hard-vs-soft-cost')}</p>
    ${pickerField('Bill', 'lfTcBill', html`<option value="">Loading recent bills…</option>`)}
    <p class="field-hint">Showing bills not yet tagged to any matter. What the client pays back for a hard cost goes to the bill's own account: "Client Costs Advanced" suits such bills best.</p>
    <div class="form-grid">${labelled(
      'Cost type',
      html`<select class="form-select" id="lfTcType" @change=${showMarkup}><option value="hard">Hard cost — pass through at cost</option>
        <option value="soft">Soft cost — markup applies</option></select>`,
    )}${labelled(
      'Markup % override',
      html`<input class="form-input amount" type="number" id="lfTcMarkup" min="0" step="any" placeholder="Blank = firm default">`,
    )}</div>
    <label class="checkbox"><input type="checkbox" id="lfTcBillable" checked> Billable to client (appears in Bill WIP)</label>`;
  const opened = vxUi.openModal('Tag a Bill as a Client Cost', body, formFoot('Tag Cost'), false, () =>
    tagCost(matterId),
  );
  // No change event fires for the type that is chosen at the start, so the markup field is hidden
  // by hand for the hard cost.
  showMarkup();
  const select = selectOf('lfTcBill');
  ComboSelect.attach(select, { placeholder: '— Select —' });
  // Nobody waits for the bills here; the picker fills when they arrive.
  void fillWhenRead(select, readBills());
  return opened;
}

/**
 * Hides the whole field with its label but keeps what was typed in it, so `tagCost` has to look at
 * the type again before it sends a markup.
 */
const showMarkup = () =>
  field('lfTcMarkup')
    .closest('.field')!
    .classList.toggle('hidden', field('lfTcType').value !== 'soft');

/**
 * Asks for at most 100 bills that belong to no matter. The first option has an empty value and
 * doubles as the message when there are none.
 */
async function readBills(): Promise<TemplateResult[]> {
  const { bills: untagged } = await request<{ bills: OfferedBill[] }>('GET', '/api/bills?matter_id=none&limit=100');
  const none = 'No untagged bills — create the bill in Vendor Hub first';
  return [
    html`<option value="">${untagged.length > 0 ? '— Select —' : none}</option>`,
    ...untagged.map((bill) => {
      // A bill without a number simply loses that part: 'B-7 — County Court — $80.00' becomes
      // 'County Court — $80.00', with no dash left over.
      const parts = [bill.bill_number, bill.vendor_name ?? 'Vendor', formatCurrency(bill.total_amount)];
      return html`<option value=${bill.id}>${parts.filter(Boolean).join(' — ')} (${formatDateDisplay(bill.bill_date)})</option>`;
    }),
  ];
}

/**
 * Returns false when no bill is chosen and nothing was sent. After a success it returns nothing.
 */
async function tagCost(matter_id: number): Promise<unknown> {
  const billId = idOf('lfTcBill');
  if (!billId) {
    showNotice('Select a bill', 'error');
    return false;
  }
  const cost_type = field('lfTcType').value;
  // A hard cost sends null for the markup even if a number still stands in the hidden field, for
  // instance after the type was switched from soft back to hard.
  await request('PATCH', `/api/bills/${billId}/matter-cost`, {
    ...{ matter_id, cost_type, billable: field('lfTcBillable').checked },
    markup_percent: cost_type === 'soft' ? textOf('lfTcMarkup') : null,
  });
  showNotice('Cost tagged to matter', 'success');
  void mattersChanged();
}

/** For a bill that was tagged by mistake. */
export async function untagCost(billId: number): Promise<void> {
  // The same address as for tagging, but with an empty body: without a matter the bill belongs to
  // none.
  await request('PATCH', `/api/bills/${billId}/matter-cost`, {});
  showNotice('Cost taken off this matter', 'success');
  await mattersChanged();
}

/** Whether the fee was typed, until gross or costs change. */
let isFeeTyped = false;

export async function lfOpenSettlement(matterId: number): Promise<boolean> {
  // The matter is read before the dialog is drawn because its percentage stands in the labels and
  // goes into the calculation.
  const matter = await request<MatterDetail>('GET', `/api/matters/${matterId}`);
  // Going through Number drops trailing zeros, so '33.50' is shown as 33.5. A matter without a
  // percentage counts as 0.
  const percent = String(Number(matter.contingency_percent ?? 0));
  // The flag belongs to the module and outlives a dialog, so a fee typed in an earlier one must
  // not count for this one.
  isFeeTyped = false;
  // One listener on the grid hears the input of all its fields. The date is left out: it changes
  // no figure, and handling it would replace a typed fee with the calculated one. The notes lie
  // outside the grid and don't reach it.
  const body = html`<p class="field-hint">Record what the case settled for. Costs the firm advanced come off the top, the contingency fee (${percent}%) applies to the remainder, and the client receives the net. Adjust any figure to match the negotiated deal — the statement PDF shows exactly what you save here.</p>
    <div class="form-grid" @input=${({ target }: Event) => (target as Element).id !== 'lfStDate' && recalculate(percent, (target as Element).id === 'lfStFee')}>
      ${amountField('Gross recovery', 'lfStGross', true)}${dateField('Recovery date', 'lfStDate')}
      ${amountField('Case costs reimbursed', 'lfStCosts', false, 'Blank = unbilled hard costs')}
      ${amountField(`Firm fee (${percent}% of net)`, 'lfStFee', false, 'Auto')}</div>
    <dl class="figures"><div><dt>Client net</dt><dd id="lfStNetView">—</dd></div></dl>
    ${textField('Notes', 'lfStNotes')}`;
  // The dialog hands its request key to the saving function, which sends it along with the
  // figures.
  return vxUi.openModal(
    `Settlement Worksheet — ${matter.matter_number}`,
    body,
    formFoot('Record Recovery'),
    false,
    (requestKey) => recordSettlement(matterId, requestKey),
  );
}

/**
 * Works in cents and runs at each keystroke. Gross 90,000 with costs of 6,000 leaves 84,000; at 33
 * percent the fee is 27,720 and the client's net 56,280. Blank fields count as 0 here.
 */
function recalculate(percent: string, isFee: boolean): void {
  const cents = (id: string) => readAmountField(field(id)) ?? 0;
  const [gross, costs] = [cents('lfStGross'), cents('lfStCosts')];
  // Typing in the fee field makes the fee the user's own. The next change of gross or costs takes
  // that back, and the calculated fee replaces it.
  isFeeTyped = isFee;
  const fee = isFee ? cents('lfStFee') : sumPercentages([{ cents: gross - costs, percent }]);
  // The field isn't written while the user types in it, or the text would change under the cursor.
  // Without a gross amount it is emptied instead of showing a fee of 0.
  if (!isFee) writeAmountField(field('lfStFee'), gross === 0 ? null : fee);
  const net = gross - costs - fee;
  const figure = document.getElementById('lfStNetView')!;
  figure.textContent = gross === 0 ? '—' : formatMoney(net);
  // Red only once there is a gross amount. 1,000 with costs of 1,200 and a typed fee of 0 gives a
  // net of -200.
  figure.classList.toggle('text-danger', gross !== 0 && net < 0);
}

async function recordSettlement(matter_id: number, request_key: string): Promise<unknown> {
  const gross = field('lfStGross');
  // An empty or unreadable amount counts as 0, so it is refused along with zero and negative ones.
  if (!((readAmountField(gross) ?? 0) > 0)) return complainAbout(gross, 'Enter the gross recovery');
  // The fee is sent only when it was typed. Otherwise null goes out, and the calculated figure on
  // screen is no more than a preview.
  const recovery = await request<Recovery>('POST', '/api/contingency-recoveries', {
    ...{ matter_id, request_key, recovery_date: dayOf('lfStDate'), gross_recovery: amountOf('lfStGross') },
    ...{ case_costs_reimbursed: amountOf('lfStCosts'), firm_fee: isFeeTyped ? amountOf('lfStFee') : null },
    notes: textOf('lfStNotes'),
  });
  // The net in this notice comes from the saved recovery, not from the figure in the dialog.
  showNotice(
    `Recovery recorded — client net ${formatCurrency(recovery.client_net)}. Deposit the settlement to trust, then click "distribute".`,
    'success',
  );
  void mattersChanged();
}

/** For wrong figures: the settlement is recorded anew. */
export async function deleteSettlement({ id, gross_recovery }: Recovery): Promise<void> {
  const question = `Delete the settlement of ${formatCurrency(gross_recovery)}? Its costs can be billed or given back by another one then.`;
  // The matters are announced as changed only when the deletion really took place, not when the
  // question was answered with no.
  if (await deleteRecord(`/api/contingency-recoveries/${id}`, 'settlement', question)) await mattersChanged();
}

export async function lfOpenDistribute(recoveryId: number, _matterId?: number): Promise<boolean> {
  // Without a trust account there is nothing to distribute from, so a notice takes the place of
  // the dialog.
  const accounts = await request<TrustAccount[]>('GET', '/api/trust/accounts');
  if (accounts.length === 0) {
    showNotice('Set up a trust account first (Trust Account tab).', 'error');
    return false;
  }
  const body = html`<p class="field-hint">The settlement check must already be deposited into trust for this client (Deposit on the Trust tab). Distribution then moves the firm's fee + reimbursed costs to operating and pays the client their net — one journal, fully guarded.</p>
    ${labelled(
      'Trust account',
      html`<select class="form-select" id="lfDsTrust">${accounts.map(
        (account) => html`<option value=${account.id}>${account.account_name}</option>`,
      )}</select>`,
    )}
    ${pickerField('Operating account', 'lfDsOperating')}
    <div class="form-grid">${dateField('Distribution date', 'lfDsDate')}${textField('Client check #', 'lfDsCheck')}</div>`;
  const opened = vxUi.openModal('Distribute Settlement', body, formFoot('Distribute'), false, (requestKey) =>
    distribute(recoveryId, requestKey),
  );
  // Has to follow the opening of the dialog, because it finds the picker by its id.
  pickOperatingAccount('lfDsOperating');
  return opened;
}

/**
 * Both accounts must be chosen before anything is sent. The amounts aren't part of the request:
 * the recovery's id in the path stands for them.
 */
async function distribute(recoveryId: number, request_key: string): Promise<unknown> {
  if (!idOf('lfDsTrust') || !idOf('lfDsOperating')) {
    showNotice('Pick both accounts', 'error');
    return false;
  }
  const path = `/api/contingency-recoveries/${recoveryId}/distribute`;
  const saved = await saveToBooks<{ reopenedYears: ReopenedYear[]; statement_pdf_url?: string }>('POST', path, {
    ...{ request_key, trust_account_id: idOf('lfDsTrust'), operating_account_id: idOf('lfDsOperating') },
    ...{ distribution_date: dayOf('lfDsDate'), client_check_number: textOf('lfDsCheck') },
  });
  // When the books were not written, this ends without a notice and without announcing a change.
  if (!saved) return false;
  showNotice('Settlement distributed — fee and costs to operating, client net paid from trust.', 'success');
  void mattersChanged();
  // The statement's address is optional in the answer, so the offer to open it is made only when
  // there is one. It comes last and isn't waited for.
  if (saved.statement_pdf_url)
    void offerPdf(saved.statement_pdf_url, 'Open the settlement statement PDF for the client to sign?');
}
