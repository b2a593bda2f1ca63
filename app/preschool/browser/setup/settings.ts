// What the school charges beside its tuition, and when that is due.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { settingRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { PsSettings } from '../../common/preschool.ts';
import { preschoolChanged } from '../changes.ts';

/**
 * `Number` turns a decimal that arrives as text into what a number input shows: '12.50' becomes
 * 12.5. Without `most` the limit is 9999, and a `step` of 'any' lets fractions through, which the
 * discount needs.
 */
const number = (id: string, value: number | string, most?: number, step: number | 'any' = 1): TemplateResult =>
  html`<input class="form-input amount" type="number" id=${id} min="0" max=${most ?? 9999} step=${step} value=${Number(value)}>`;
/**
 * The setting is a decimal as text, so it passes through cents: '75.00' is 7500 for `formatMoney`.
 */
const amount = (id: string, value: string): TemplateResult =>
  html`<input class="form-input amount amount-field" id=${id} inputmode="decimal" value=${formatMoney(toCents(value)!, '')}>`;

export async function show(pane: HTMLElement): Promise<void> {
  const settings = await latest(pane, request<PsSettings>('GET', '/api/preschool/settings'));
  // Without an answer from `latest` the pane is left as it is.
  if (!settings) return;
  const submit = (event: Event) => {
    // Keeps the browser from submitting the form itself, which would load the page anew and lose
    // the request.
    event.preventDefault();
    void psSaveSettings();
  };
  // The due day stops at 28, the last day that every month has.
  draw(
    pane,
    html`<form class="card settings-card" @submit=${submit}>
      ${settingRow(
        html`Sibling discount %<span data-help-tip="ps-sibling"></span>`,
        number('psStSib', settings.sibling_discount_percent, 100, 'any'),
        'Applied to every child after the one with the highest tuition.',
      )}
      ${settingRow('Registration fee', amount('psStReg', settings.registration_fee), 'Added to the first invoice of a child, if you tick it in its form.')}
      ${settingRow('Late pickup grace (minutes)', number('psStGrace', settings.late_pickup_grace_minutes))}
      ${settingRow('Late pickup fee per minute', amount('psStPerMin', settings.late_pickup_fee_per_minute))}
      ${settingRow('Tuition due day of month', number('psStDue', settings.invoice_due_day, 28))}
      ${settingRow(
        'Child care license #',
        html`<input class="form-input" id="psStLic" autocomplete="off" value=${settings.provider_license_number ?? ''}>`,
        'Printed on year-end care statements.',
      )}
      <div class="save-bar writes"><button type="submit" class="btn btn-primary">Save settings</button></div></form>`,
  );
}

/**
 * Finds the inputs by their ids in the page, so the form drawn by `show` must be there. The six
 * settings are sent together, whether they were changed or not.
 */
export async function psSaveSettings(): Promise<void> {
  // `readAmountField` answers in cents, and an amount it can't give counts as 0; the server gets a
  // decimal again.
  const money = (id: string) => centsToDecimal(readAmountField(field(id)) ?? 0);
  // A blank number becomes 0 and a blank due day 1, the first day allowed. A license number of
  // nothing but spaces is sent as null.
  await request('PUT', '/api/preschool/settings', {
    ...{ sibling_discount_percent: field('psStSib').value || 0, registration_fee: money('psStReg') },
    ...{ late_pickup_grace_minutes: field('psStGrace').value || 0, late_pickup_fee_per_minute: money('psStPerMin') },
    ...{ invoice_due_day: field('psStDue').value || 1, provider_license_number: field('psStLic').value.trim() || null },
  });
  showNotice('Settings saved', 'success');
  // Comes after the request, so that whoever reloads on this signal reads the new settings. If the
  // request rejects, neither the notice nor the signal follows.
  await preschoolChanged();
}
