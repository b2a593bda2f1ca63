// Plans with so many bookings a month, and who has one.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import {
  amountField,
  choiceField,
  fillRecord,
  notesField,
  numberField,
  pickerField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { customerPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { ServicePlan } from '../../common/appointments.ts';
import { appointmentsChanged } from './changes.ts';

/**
 * Holds two modals, one to write a plan and one to enroll a customer in it. onOpen keeps what a
 * modal was opened with in edited or enrolledIn, and save reads it from there, so a modal has to
 * be opened before it is saved. Both saves end with appointmentsChanged, which tells the views
 * that follow it to show the result.
 */
const [planModal, enrolModal] = ['dovariPlanModal', 'dovariEnrollModal'];
let edited: ServicePlan | undefined;
let enrolledIn: number;

/**
 * The keys are the values of billing_cycle. The list of plans words its rows with the same table.
 */
export const cycleWords = { monthly: 'month', quarterly: 'quarter', annual: 'year' } as const;

const modal = mountModal({
  id: planModal,
  title: html`<span id="dovariPlanHeading"></span>`,
  size: 'small',
  saveText: 'Save plan',
  body: html`${textField('Name', { name: 'plan_name', required: true })}
    <div class="form-grid">${amountField('Price', { name: 'price', required: true })}
      ${choiceField(
        'For',
        Object.entries(cycleWords).map(([cycle, word]) => [cycle, `each ${word}`]),
        { name: 'billing_cycle' },
      )}</div>
    ${numberField('Bookings a month', { name: 'max_bookings_per_month', min: 1, hint: 'Leave it blank for no limit' })}
    ${notesField('Description', { name: 'description' })}`,
  onOpen(plan?: ServicePlan) {
    edited = plan;
    document.getElementById('dovariPlanHeading')!.textContent = plan
      ? 'Edit Subscription Plan'
      : 'New Subscription Plan';
    // The cycle comes after the spread, so a new plan, or one without a cycle, starts as monthly.
    fillRecord(modal.querySelector('form')!, { ...plan, billing_cycle: plan?.billing_cycle ?? 'monthly' });
  },
  async save(request_key) {
    const body = readRecord(modal.querySelector('form')!);
    // A new plan carries the request_key that the modal gives; a change names its plan by id
    // instead.
    if (edited) await request('PUT', `/api/dovari/plans/${edited.id}`, body);
    else await request('POST', '/api/dovari/plans', { ...body, request_key });
    showNotice(edited ? 'Plan updated!' : 'Plan created!', 'success');
    await appointmentsChanged();
  },
});

mountModal({
  id: enrolModal,
  title: 'Enroll Customer',
  size: 'small',
  saveText: 'Enroll',
  body: html`${pickerField('Customer', { id: 'dovariEnrollCustomer', required: true })}
    <p class="text-muted">The first period begins today. It is not billed by itself.</p>`,
  onOpen(planId: number) {
    enrolledIn = planId;
    // The modal is mounted once and used again, so the customer chosen last time is cleared.
    field('dovariEnrollCustomer').value = '';
  },
  async save(request_key) {
    // The picker's value is text, while the request sends the id as a number.
    const body = { customer_id: Number(field('dovariEnrollCustomer').value), start_date: todayLocal(), request_key };
    await request('POST', `/api/dovari/plans/${enrolledIn}/subscribe`, body);
    showNotice('Customer enrolled successfully!', 'success');
    await appointmentsChanged();
  },
});
// Comes after mountModal, because the field is part of that modal's body and has to exist first.
customerPicker(field('dovariEnrollCustomer') as unknown as HTMLSelectElement);

export const dovariOpenPlanModal = (plan?: ServicePlan): Promise<boolean> => openModal(planModal, plan);
/**
 * Runs the modal's own save, so it works on whatever plan was opened last.
 */
export const dovariSavePlan = (): Promise<boolean> => saveModal(planModal);
export const dovariEnrollCustomer = (planId: number): Promise<boolean> => openModal(enrolModal, planId);
