// Moves what has met its condition to the net assets that may be spent on anything.
import { draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, fillForm, readForm } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { DonorRestriction } from '../../common/restrictions.ts';
import { restrictionsChanged } from '../changes.ts';

/**
 * Mounting, opening, closing and saving must name the same modal, so they share this id.
 */
const id = 'releaseRestrictionModal';
/**
 * Set by `onOpen` and read by `save`, which takes from it both the limit and the id to post to.
 * Saving without having opened the modal would find it undefined.
 */
let restriction: DonorRestriction;

/**
 * The callbacks use `money`, `form` and `modal` itself, which get their values later in the
 * module. That works because they run when someone opens or saves, after the module has loaded.
 */
const modal = mountModal({
  id,
  title: 'Release Donor Restriction',
  saveText: 'Release',
  body: html`<dl class="facts"></dl>
    <p class="text-muted">Releasing posts a journal entry that moves the released amount from temporarily restricted net assets to
      unrestricted net assets. The transaction will be tagged to this restriction.</p>
    <div class="form-grid">
      <label class="field"><span>Amount to Release</span>
        <input class="form-input amount-field" name="amount" required placeholder="0.00"></label>
      <label class="field"><span>Release Date</span><input class="form-input" type="date" name="release_date" required></label>
      <label class="field wide"><span>Notes (optional)</span>
        <input class="form-input" name="notes" placeholder="What condition was met that triggered this release?"></label>
    </div>`,
  // Reads the restriction anew at each opening, so the balance shown and checked is that of this
  // moment and not that of the list.
  async onOpen(restrictionId: number) {
    restriction = await request('GET', `/api/donor-restrictions/${restrictionId}`);
    const fact = (title: string, text: string) => html`<div><dt>${title}</dt><dd>${text}</dd></div>`;
    // The line for the books is left out when the answer has no such balance. A missing condition
    // is spelled out instead, since it is what the release rests on.
    draw(modal.querySelector('.facts')!, [
      fact('Restriction:', restriction.name),
      fact('Remaining balance:', money(restriction.remaining_balance)),
      restriction.books_balance && fact('By the books:', money(restriction.books_balance)),
      fact('Release condition:', restriction.released_when_condition || '(none recorded)'),
    ]);
    fillForm(form(), { release_date: todayLocal() });
  },
  async save(request_key) {
    const amountField = form().querySelector<HTMLInputElement>('[name="amount"]')!;
    // An empty field gives null, which becomes 0 and is turned down below like any other amount
    // that isn't above zero.
    const cents = readAmountField(amountField) ?? 0;
    // Both sides are compared in whole cents, so releasing exactly what is left passes: 100.10
    // against 100.10 is 10010 against 10010.
    const left = toCents(restriction.remaining_balance)!;
    if (cents <= 0) return complainAbout(amountField, 'Enter an amount greater than zero');
    if (cents > left) return complainAbout(amountField, `No more than ${formatMoney(left)} is left`);
    // Placed after the form's own fields in the body, so this plain decimal replaces the text as
    // it was typed.
    const amount = centsToDecimal(cents);
    const released = await saveToBooks<{ transaction_id: number; reopenedYears: ReopenedYear[] }>(
      'POST',
      `/api/donor-restrictions/${restriction.id}/release`,
      { ...readForm(form()), amount, request_key },
    );
    // Nothing was posted, so there is no transaction to announce and no list to refresh.
    if (!released) return false;
    showNotice(`Released ${formatMoney(cents)}. Transaction #${released.transaction_id} created.`, 'success');
    return restrictionsChanged();
  },
});

const money = (amount: string) => formatMoney(toCents(amount)!);
const form = () => modal.querySelector('form')!;

export const openReleaseRestrictionModal = (restrictionId: number): Promise<boolean> => openModal(id, restrictionId);
export const closeReleaseRestrictionModal = (): Promise<boolean> => closeModal(id);
export const submitReleaseRestriction = (): Promise<boolean> => saveModal(id);
