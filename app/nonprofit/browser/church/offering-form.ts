// Counting an offering: who gave how much to which fund, line by line, and what the count comes to.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import { formatDateDisplay, todayLocal } from '../../../frame/browser/local-dates.ts';
import { saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type BatchGift, giftMethods, methodNames, type OfferingBatch } from '../../common/church.ts';
import { givingChanged } from '../changes.ts';
import { memberList, memberPicker } from '../donors/member-list.ts';
import { vxUi } from '../kit/vx-ui.ts';
import { activeFunds, bankPicker, fundList, fundOptions, loadCaches, selectField } from './church-lists.ts';
import { showPostedOffering } from './offering-details.ts';
import { postOffering } from './offering-posting.ts';

/**
 * What the open form needs to remember between drawing, adding up and saving. chOpenBatch creates
 * it, and chSaveBatch updates it after each successful store.
 */
interface OpenCount {
  /** Of the stored count. It stays when the posting behind a save is refused, so that nothing is stored twice. */
  id: number | null;
  /**
   * Stamp of the stored count, sent along when it is saved again. Undefined until a new count has
   * been stored once.
   */
  updatedAt: string | undefined;
  lines: LineTable<BatchGift>;
  /**
   * True only while Save & Post is running; chSaveBatch reads it to decide whether to post after
   * storing.
   */
  isToBePosted: boolean;
}

/**
 * There is one count at a time for the whole module, and opening another replaces it. The handlers
 * in the templates reach the line table through it.
 */
let open: OpenCount | null = null;

/**
 * Opens a blank count without an id, the editable form for an open batch, and the read-only view
 * for a posted one.
 */
export async function chOpenBatch(id: number | null = null): Promise<void> {
  // Has to finish first: the templates read the funds synchronously, and the next check reads the
  // member list as it stands.
  await loadCaches();
  if (memberList.current().length === 0) {
    showNotice('Add your members first — each gift is credited to a member.', 'error');
    return showContent('church', undefined, { tab: 'members' });
  }
  const batch = id === null ? null : await request<OfferingBatch>('GET', `/api/church/batches/${id}`);
  // Decided on the freshly fetched batch, so one posted since the list was drawn does not open for
  // editing.
  if (batch?.status === 'posted') return showPostedOffering(batch);
  const title = batch ? `Offering — ${formatDateDisplay(batch.batch_date)}` : 'Count an Offering';
  const foot = html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn">Save for later</button>
    <button type="button" class="btn btn-primary" @click=${saveAndPost}>Save & Post</button>`;
  // The promise is kept and awaited at the end, because the bank picker and the line table must
  // first be attached to the fields. The code below relies on those fields being in the document
  // as soon as this call returns.
  const opening = vxUi.openModal(title, formTemplate(batch), foot, true, chSaveBatch);
  bankPicker(selectField('chBtBank'));
  // The table gets its row markup, its wiring and its change handler from here. Each line's member
  // select is turned into a picker when it is wired, and changes lead to new totals.
  const lines = new LineTable<BatchGift>({
    container: document.getElementById('chBtRows')!,
    cells: giftRowHtml,
    wire: (line) => memberPicker(line.querySelector<HTMLSelectElement>('.chg-member')!),
    onChange: chBatchRecalc,
    // Fund and method are chosen already in a line that is still blank.
    isFilled: (line) => holdsSomething(line),
  });
  // Set before the lines are filled, since chBatchRecalc does nothing while open is null and works
  // on the table stored here.
  open = { id, updatedAt: batch?.updated_at, lines, isToBePosted: false };
  lines.fill(batch?.gifts);
  await opening;
}

/**
 * A stored fund for loose cash wins, then the first active fund, then none.
 */
function formTemplate(batch: OfferingBatch | null): Content {
  const fundId = batch?.loose_cash_fund_id ?? activeFunds()[0]?.id ?? null;
  // Counted in cents, with a missing amount as 0. Zero is shown as an empty field, so nobody has
  // to delete a 0 before typing.
  const loose = toCents(batch?.loose_cash) ?? 0;
  return html`<div class="form-grid">
      <label class="field"><span>Service date</span>
        <input class="form-input" type="date" id="chBtDate" required value=${batch?.batch_date ?? todayLocal()}></label>
      <label class="field"><span>Description</span>
        <input class="form-input" id="chBtDesc" placeholder="Sunday 10:30 service" value=${batch?.description ?? ''}></label>
      <label class="field"><span>Deposit to</span><select class="form-select" id="chBtBank">
        ${batch?.deposit_account_id ? html`<option value=${batch.deposit_account_id} selected>${batch.deposit_account_name}</option>` : null}
        </select></label>
      <label class="field"><span>Counter 1 ${vxUi.tip('ch-two-counters')}</span>
        <input class="form-input" id="chBtC1" value=${batch?.counted_by_1 ?? ''}></label>
      <label class="field"><span>Counter 2</span>
        <input class="form-input" id="chBtC2" value=${batch?.counted_by_2 ?? ''}></label>
      <label class="field"><span>Loose plate cash ${vxUi.tip('ch-loose-cash')}</span>
        <input class="form-input amount-field" id="chBtLoose" value=${loose > 0 ? centsToDecimal(loose) : ''} @input=${chBatchRecalc}
          @change=${chBatchRecalc}></label>
      <label class="field"><span>Loose cash goes to</span>
        <select class="form-select" id="chBtLooseFund" @change=${chBatchRecalc}>${fundOptions(fundId)}</select></label>
    </div>
    ${lineSheet(
      'chBtRows',
      html`<th>Member</th><th>Fund</th><th class="col-status">Method</th><th class="col-number">Check #</th>
        <th class="amount col-amount">Amount</th>`,
    )}
    <p class="vx-hint">
      <button type="button" class="btn-link" @click=${() => open?.lines.focusNext()}>Add gift</button>
      A member giving to two funds = two lines.</p>
    <dl class="figures" id="chBtTotals"></dl>`;
}

/**
 * The name attributes are what fieldIn searches for. A blank line starts with the first active
 * fund and, as browsers do for a select without a selected option, the first of giftMethods.
 */
function giftRowHtml(): Content {
  return html`<td><select class="form-select chg-member" name="donor_id" aria-label="Member"></select></td>
    <td><select class="form-select chg-fund" name="fund_id" aria-label="Fund">${fundOptions(activeFunds()[0]?.id)}</select></td>
    <td><select class="form-select chg-method" name="method" aria-label="Method">${giftMethods.map(
      (method) => html`<option value=${method}>${methodNames[method]}</option>`,
    )}</select></td>
    <td><input class="form-input chg-check" name="check_number" maxlength="40" placeholder="Check #" aria-label="Check number"></td>
    <td><input class="form-input amount amount-field chg-amount" name="amount" aria-label="Amount"></td>`;
}

/**
 * The exclamation mark only quiets the type check: a name missing from giftRowHtml would give null
 * and fail as soon as its value is read.
 */
const fieldIn = (line: Line, name: string) => line.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
/**
 * An amount field that reads as null counts as 0 cents, so the sums and checks below need no case
 * of their own for it.
 */
const centsIn = (line: Line) => readAmountField(fieldIn(line, 'amount')) ?? 0;
/**
 * Looks at the amount as typed text, not as a number, so a line holding just '0' counts as filled
 * while one holding just spaces does not.
 */
const holdsSomething = (line: Line) =>
  fieldIn(line, 'donor_id').value !== '' || fieldIn(line, 'amount').value.trim() !== '';

/** What the count comes to: by kind of money, as the bank wants it, and by fund. */
function chBatchRecalc(): void {
  if (!open) return;
  // Loose cash is the starting value of cash. With 4500 cents loose and gifts of 2000 in cash,
  // 10000 by check and 5000 by card, cash ends at 6500, check at 10000, other at 5000 and the
  // deposit at 21500.
  const sums = { cash: readAmountField(field('chBtLoose')) ?? 0, check: 0, other: 0 };
  const byFund = new Map<string, number>();
  // Amounts for the same fund add up under one key. An empty fund id is passed over, so such an
  // amount shows in the deposit but under no fund.
  const add = (fundId: string, cents: number) => fundId && byFund.set(fundId, (byFund.get(fundId) ?? 0) + cents);
  if (sums.cash > 0) add(field('chBtLooseFund').value, sums.cash);
  for (const line of open.lines.lines()) {
    const cents = centsIn(line);
    // Blank and zero lines add nothing, and neither would a negative amount.
    if (cents <= 0) continue;
    const method = fieldIn(line, 'method').value;
    // Cash and check keep their own sums; card, ach, online and any further method fall under
    // other, which is shown as Electronic.
    sums[method === 'cash' || method === 'check' ? method : 'other'] += cents;
    add(fieldIn(line, 'fund_id').value, cents);
  }
  const figure = (title: string, cents: number) => html`<div><dt>${title}</dt><dd>${formatMoney(cents)}</dd></div>`;
  // The map is keyed by the text values of the selects, so the numeric fund id is turned into text
  // before comparing.
  const fundName = (id: string) => fundList.current().find((fund) => String(fund.id) === id)?.name ?? '';
  // The fund lines are sorted by id as numbers, which puts fund 9 before fund 10; as text, '10'
  // would come first. Without sorting they would move about with the order in which the lines were
  // entered.
  draw(document.getElementById('chBtTotals')!, [
    figure('Currency & coin', sums.cash),
    figure('Checks', sums.check),
    sums.other === 0 ? null : figure('Electronic', sums.other),
    figure('Total deposit', sums.cash + sums.check + sums.other),
    [...byFund]
      .sort(([a], [b]) => Number(a) - Number(b))
      .map(([id, cents]) => html`<div class="text-muted"><dt>${fundName(id)}</dt><dd>${formatMoney(cents)}</dd></div>`),
  ]);
}

/**
 * Goes through the same modal save as the submit button. The flag is the one difference between
 * the two.
 */
async function saveAndPost(): Promise<void> {
  if (open) open.isToBePosted = true;
  try {
    await saveModal('vxModalHost');
  } finally {
    // Cleared even when saving throws, so that a later Save for later does not post the count.
    if (open) open.isToBePosted = false;
  }
}

/**
 * The order matters: check the lines, store the count, remember its id and stamp, post if asked,
 * then refresh. Returns false when the lines are incomplete or nothing was stored.
 */
async function chSaveBatch(requestKey: string): Promise<boolean> {
  if (!open || !areLinesWhole(open.lines.lines())) return false;
  // Blank names become null here, and postOffering gets the same pair to count how many people are
  // recorded.
  const counters = [vxUi.val('chBtC1') || null, vxUi.val('chBtC2') || null];
  // Money leaves as decimal text made from cents, and an empty loose cash field is sent as zero.
  // The ids of the gift lines are stripped, so the server receives the gifts as a plain list
  // without them.
  const body = {
    batch_date: vxUi.val('chBtDate'),
    description: vxUi.val('chBtDesc') || null,
    deposit_account_id: vxUi.val('chBtBank') || null,
    counted_by_1: counters[0],
    counted_by_2: counters[1],
    loose_cash: centsToDecimal(readAmountField(field('chBtLoose')) ?? 0),
    loose_cash_fund_id: vxUi.val('chBtLooseFund') || null,
    gifts: open.lines.read().map(({ id: _, ...gift }) => gift),
  };
  // A count without an id is created; one with an id is replaced by a PUT. The choice follows
  // open.id, not how the form was opened, so a new count whose posting failed is updated on the
  // next try.
  const saved =
    open.id === null
      ? await request<OfferingBatch>('POST', '/api/church/batches', { ...body, request_key: requestKey })
      : await saveChanged(open, body, requestKey);
  if (!saved) return false;
  open.id = saved.id;
  // Both values are taken over before posting. If postOffering throws, the form still knows which
  // stored version it is working on.
  open.updatedAt = saved.updated_at;
  // Declining the one-counter question does not undo the save: the count stays stored and open,
  // and the form finishes as saved.
  if (open.isToBePosted) await postOffering(saved.id, counters);
  else showNotice('Offering saved — post it once the count is final', 'success');
  await givingChanged();
  // Not awaited, so the save is reported as done without waiting for the offerings tab to be
  // drawn.
  void showContent('church', undefined, { tab: 'offerings' });
  return true;
}

/** Two people may be counting: the second to save would take out what the first one has entered. */
const saveChanged = ({ id, updatedAt }: OpenCount, body: object, requestKey: string): Promise<OfferingBatch | null> =>
  // A count is saved again when its posting was refused, and that is another request than the one before.
  sendUnlessChanged({ ...body, updated_at: updatedAt, request_key: `${requestKey} ${updatedAt}` }, (sent) =>
    request('PUT', `/api/church/batches/${id}`, sent),
  );

/** Whoever has typed only one of them has forgotten the other. */
function areLinesWhole(lines: readonly Line[]): boolean {
  // Stops at the first incomplete line. A line with neither member nor amount passes.
  for (const line of lines) {
    const hasMember = fieldIn(line, 'donor_id').value !== '';
    // Zero or a negative amount counts as none here, just as it does in the totals.
    if (hasMember && centsIn(line) <= 0)
      return complainAbout(fieldIn(line, 'amount'), 'A gift line has a member but no amount');
    // The complaint is attached to the line's .cs-combo input if there is one, and to the amount
    // field otherwise.
    if (!hasMember && centsIn(line) > 0)
      return complainAbout(
        line.querySelector<HTMLInputElement>('.cs-combo') ?? fieldIn(line, 'amount'),
        'A gift line has an amount but no member',
      );
  }
  return true;
}
