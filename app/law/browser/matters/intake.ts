// Opening a matter: first the firm looks whether the case would set it against clients of its own, then it says what the case is.
import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { complainAbout, field, selectOf } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { loadVerticalSidebarVisibility } from '../../../frame/browser/main-app/sidebar.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { newRequestKey, RequestError, request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import {
  amountField,
  amountOf,
  dateField,
  dayOf,
  formFoot,
  idOf,
  labelled,
  textField,
  textOf,
} from '../../../nonprofit/browser/kit/fields.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';
import { billingMethods, type ConflictCheck, type ConflictHits, type Matter } from '../../common/matters.ts';
import { mattersChanged } from '../changes.ts';
import { matterLabel, statusBadge } from '../kit.ts';
import { lfOpenMatterDetail } from './matter.ts';

/** The latest search of this intake. */
let checkId: number | null = null;

/**
 * Step one of two. A search sets checkId, decide records the verdict on that check, describeMatter
 * opens the second form, and create sends checkId along with the matter. It is set back to null
 * here because it lives as long as the module does; without that, a second intake would start with
 * the check of the one before.
 */
export function lfOpenNewMatterModal(): Promise<boolean> {
  checkId = null;
  const body = html`<p class="field-hint">Search existing clients, related parties, and opposing parties before opening the matter. Every search is recorded for your bar audit trail.${vxUi.tip('conflict-check')}</p>
    <div class="toolbar conflict-search"><input class="form-input" id="lfCoiQuery" aria-label="Search name" autocomplete="off" autofocus
      placeholder="Prospective client, opposing party, or counsel" @keydown=${searchOnEnter}>
      <button type="button" class="btn" @click=${search}>${icon('search')}Search</button></div>
    <div id="lfCoiResults" class="stack"></div>`;
  const foot = html`<button type="button" class="btn btn-quiet" title="Proceed without a recorded conflict check — the matter will carry a warning flag"
      @click=${() => describeMatter(false)}>Skip check</button>
    <span class="spacer"></span><button type="button" class="btn" data-close>Cancel</button>`;
  return vxUi.openModal('New Matter — Step 1: Conflict Check', body, foot, true);
}

function searchOnEnter(event: KeyboardEvent): void {
  // While an input method is composing, as in Japanese or Chinese, Enter confirms the characters
  // and must not start a search.
  if (event.key !== 'Enter' || event.isComposing) return;
  // Enter in an input can also submit a form around it or press its default button, so that is
  // held back.
  event.preventDefault();
  void search();
}

/**
 * The one place that sets checkId to a number. Each run draws over the results box: first the
 * waiting line, then the hits or the error.
 */
async function search(): Promise<void> {
  const query = field('lfCoiQuery');
  // A name of blanks alone counts as empty and sends nothing.
  if (!query.value.trim()) {
    complainAbout(query, 'Enter a name to search');
    return;
  }
  const results = document.getElementById('lfCoiResults')!;
  // The waiting line takes the place of the earlier hits together with their two decision buttons,
  // so the old result can't be decided on while a new one is on its way.
  draw(results, html`<p class="text-muted" role="status">Searching…</p>`);
  // The same text goes out both as the words to search and as the prospective client. The key is
  // made anew on each run, so searching the same name twice makes two requests with different
  // keys.
  const body = {
    ...{ search_query: query.value, prospective_client_name: query.value },
    request_key: newRequestKey(),
  };
  try {
    const answer = await latest(
      results,
      request<{ check: ConflictCheck; results: ConflictHits; results_count: number }>(
        'POST',
        '/api/conflict-checks',
        body,
      ),
    );
    // No answer means there is nothing to show from this call. Returning before checkId is set
    // keeps the id and the hits on screen in step, since decide patches whatever id is held.
    if (!answer) return;
    checkId = answer.check.id;
    draw(results, hitsTemplate(query.value.trim(), answer.results, answer.results_count));
  } catch (error) {
    // Only a failed request becomes a message in the results box. Anything else is an error in the
    // program and is thrown on, not passed off as a failed search.
    if (!(error instanceof RequestError)) throw error;
    draw(results, vxUi.err(error.message));
  }
}

/**
 * The banner goes by count, while each group goes by its own rows. With a count of 0 the success
 * banner stands alone, but the notes and both buttons are drawn in either case: even a search
 * without hits goes on only when somebody decides.
 */
function hitsTemplate(text: string, { customers, coi_parties, matters }: ConflictHits, count: number): TemplateResult {
  // A group without rows draws nothing at all, so no heading stands over an empty list.
  const group = (title: string, rows: TemplateResult[]) =>
    rows.length > 0 ? html`<section><h2>${title}</h2><ul class="plain-list">${rows}</ul></section>` : nothing;
  return html`${
    count === 0
      ? html`<div class="message message-success">No hits for <strong>"${text}"</strong> across clients, related parties, matters, or opposing parties.</div>`
      : html`<div class="message message-warning"><strong>${countOf(count, 'potential hit')}</strong> — review before clearing:</div>`
  }
  ${group(
    'Existing clients',
    customers.map((each) => html`<li>${each.customer_name} <small>${each.client_type ?? ''}</small></li>`),
  )}
  ${group(
    'Related parties',
    coi_parties.map(
      (each) => html`<li>${each.party_name} <small>${each.relationship ?? ''} of ${each.customer_name}</small></li>`,
    ),
  )}
  ${group(
    'Matters / opposing parties',
    matters.map(
      (each) => html`<li>${matterLabel(each)} ${statusBadge(each.status)}
        <small>${each.customer_name}${each.opposing_party_name ? ` against ${each.opposing_party_name}` : ''}</small></li>`,
    ),
  )}
  ${textField('Clearance notes', 'lfCoiNotes', 'e.g. Same surname but unrelated party — verified')}
  <div class="toolbar"><button type="button" class="btn btn-primary" @click=${() => decide(true)}>${icon('done')}No conflict — clear & continue</button>
    <button type="button" class="btn" @click=${() => decide(false)}>${icon('warning')}Conflict found — record & stop</button></div>`;
}

/**
 * Runs only from the buttons that hitsTemplate draws, and those appear after search has set
 * checkId. The verdict is saved first: if the request fails, the error leaves this function before
 * the second step opens or the modal closes.
 */
async function decide(isCleared: boolean): Promise<void> {
  // The notes are read while the first step is still on screen, before either path below replaces
  // or closes it.
  await request('PATCH', `/api/conflict-checks/${checkId}`, {
    cleared_for_engagement: isCleared,
    cleared_notes: textOf('lfCoiNotes'),
  });
  // The second form is opened without waiting for its promise, so the click handler ends here and
  // the lines for a found conflict are not reached.
  if (isCleared) return void describeMatter(true);
  await vxUi.closeModal();
  showNotice('Conflict recorded — matter not opened.', 'warning');
}

/**
 * The argument only picks the banner. What ties the matter to a check is checkId, which create
 * reads by itself; skipped before any search, it is still null.
 */
function describeMatter(isCleared: boolean): Promise<boolean> {
  // The field belongs to the first step, so it is read before openModal puts the second one up.
  // The name only feeds the hint for the matter name: "Smith" gives "Smith — Estate planning", and
  // an empty search gives "Estate planning" without a stray dash.
  const searched = field('lfCoiQuery').value.trim();
  const head = isCleared
    ? html`<div class="message message-success">Conflict check cleared and recorded.</div>`
    : html`<div class="message message-warning">No conflict check recorded — this matter will carry a warning flag until one is linked.</div>`;
  const body = html`${head}<div class="form-grid">
      <div class="field"><label class="field-label" for="lfNmCustomer">Client</label><select id="lfNmCustomer"></select>
        <span class="field-hint">Not listed? Add them in the Client Center first.</span></div>
      ${textField('Matter name', 'lfNmName', [searched, 'Estate planning'].filter(Boolean).join(' — '))}
      ${labelled(
        'Matter #',
        html`<input class="form-input" id="lfNmNumber" maxlength="100" autocomplete="off" placeholder="Auto (e.g. ${todayLocal().slice(0, 4)}-0001)">`,
        'matter-number',
      )}
      ${textField('Practice area', 'lfNmPractice', 'Litigation, Family, Estate…')}
      ${labelled(
        'Billing method',
        html`<select class="form-select" id="lfNmBilling" @change=${showFees}>${Object.entries(billingMethods).map(
          ([method, name]) => html`<option value=${method}>${name}</option>`,
        )}</select>`,
        'billing-method',
      )}
      ${amountField('Hourly rate override', 'lfNmRateOverride', false, 'Leave blank to use timekeeper rates')}
      ${amountField('Flat fee amount', 'lfNmFlatFee')}
      ${labelled(
        'Contingency %',
        html`<input class="form-input amount" type="number" id="lfNmContPct" min="0" max="100" step="any" placeholder="33.3">`,
      )}
      ${dateField('Opened date', 'lfNmOpened')}${dateField('Statute of limitations', 'lfNmSol', '', 'sol-date')}
      ${textField('Opposing party', 'lfNmOpposing')}${textField('Opposing counsel', 'lfNmOppCounsel')}
      <label class="field wide"><span>Notes</span><textarea class="form-textarea" id="lfNmNotes" rows="2"></textarea></label>
    </div>`;
  // The promise is kept and returned at the end instead of awaited, because the two calls below
  // have to run while the form is open.
  const opened = vxUi.openModal('New Matter — Step 2: Details', body, formFoot('Create Matter'), true, create);
  // The select has to be in the document before it can be looked up, so this comes after
  // openModal.
  customerPicker(selectOf('lfNmCustomer'), { placeholder: 'Select a client' });
  // A change event comes only when the user picks something, so the fields are set once by hand
  // for the method that is selected at the start.
  showFees();
  return opened;
}

/** Each way to bill asks for what it needs. */
function showFees(): void {
  // The value is a key of billingMethods. With flat_fee only the flat amount shows, with
  // contingency or hybrid only the percentage, and with another method neither of the two.
  const method = field('lfNmBilling').value;
  const isFlat = method === 'flat_fee';
  const isShared = method === 'contingency' || method === 'hybrid';
  // The class goes on the surrounding field so that the label hides with its input. Both lookups
  // count on that wrapper being there.
  field('lfNmFlatFee').closest('.field')!.classList.toggle('hidden', !isFlat);
  field('lfNmContPct').closest('.field')!.classList.toggle('hidden', !isShared);
}

/**
 * The form hands in the request key, which goes out unchanged with the matter. Both checks return
 * before the request, so nothing is sent without a client and a name.
 */
async function create(request_key: string): Promise<unknown> {
  if (!idOf('lfNmCustomer')) {
    showNotice('Select a client', 'error');
    return false;
  }
  // Whatever complainAbout returns is handed back to the form, in the same place as the false
  // above.
  if (!textOf('lfNmName')) return complainAbout(field('lfNmName'), 'Enter a matter name');
  // The percentage goes out as the text that was typed, while the fees and the rate pass through
  // amountOf and the opening day through dayOf.
  const matter = await request<Matter>('POST', '/api/matters', {
    ...{ customer_id: idOf('lfNmCustomer'), matter_name: textOf('lfNmName'), matter_number: textOf('lfNmNumber') },
    ...{ practice_area: textOf('lfNmPractice'), billing_method: field('lfNmBilling').value },
    ...{ flat_fee_amount: amountOf('lfNmFlatFee'), contingency_percent: textOf('lfNmContPct') },
    ...{ hourly_rate_override: amountOf('lfNmRateOverride'), opened_date: dayOf('lfNmOpened') },
    ...{ statute_of_limitations_date: textOf('lfNmSol'), opposing_party_name: textOf('lfNmOpposing') },
    ...{ opposing_counsel_name: textOf('lfNmOppCounsel'), notes: textOf('lfNmNotes') },
    ...{ conflict_check_id: checkId, request_key },
  });
  // The number is taken from the answer and not from the field, which may have been left blank for
  // an automatic one.
  showNotice(`Matter ${matter.matter_number} created`, 'success');
  // The refreshes and the new page are started but not awaited, so the form does not have to wait
  // for them to finish.
  void mattersChanged();
  // The first matter tells that the company is a law firm.
  void loadVerticalSidebarVisibility();
  // The id comes from the answer as well, and the page of the new matter reads everything afresh
  // from it.
  void lfOpenMatterDetail(matter.id);
}
