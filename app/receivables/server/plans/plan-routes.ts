/*
 * Connects the HTTP paths for payment plans and payment terms to the code that serves them. Plan
 * calls are handed on with the company of the call and the ids from the path, and the rules are
 * applied there. Terms have no module of their own, so their reading and saving is done at the
 * end, with the same number rules and the same guard against saving a request twice.
 */
import { readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import type { PaymentTerm } from '../../common/payment-plans.ts';
import { createPaymentPlan, listPaymentPlans, payInstallment, readPaymentPlan, wholeNumber } from './payment-plans.ts';

const planId = (call: CompanyCall) => pathId(call, 'Payment plan not found');

export const planRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/invoices/:id/payment-plans',
    // The plan comes wrapped beside `success`, while a new payment term is returned bare. Callers
    // read `plan` from the answer.
    handle: async (call) => {
      const plan = await createPaymentPlan(authorOf(call), pathId(call, 'Invoice not found'), call.body);
      return created({ success: true, plan });
    },
  },
  { method: 'GET', path: '/api/payment-plans', handle: ({ companyId }) => listPaymentPlans(companyId) },
  {
    method: 'GET',
    path: '/api/payment-plans/:id',
    handle: (call) => readPaymentPlan(database, call.companyId, planId(call)),
  },
  {
    method: 'POST',
    path: '/api/payment-plans/:id/installments/:installmentId/pay',
    // An installment id that reads as null is passed on as it is. It matches no installment, so
    // the answer is that none was found.
    handle: (call) => payInstallment(call.companyId, planId(call), readId(call.params.installmentId), call.body),
  },
  { method: 'GET', path: '/api/payment-terms', handle: ({ companyId }) => listPaymentTerms(companyId) },
  {
    method: 'POST',
    path: '/api/payment-terms',
    handle: async (call) => created(await createPaymentTerm(call.companyId, call.body)),
  },
];

async function listPaymentTerms(companyId: number): Promise<PaymentTerm[]> {
  // PostgreSQL sorts true above false, so `DESC` puts the defaults first. Several terms may be
  // default at once, and the id settles equal names.
  const { rows } = await database.query<PaymentTerm>(
    'SELECT * FROM payment_terms WHERE company_id = $1 AND is_active ORDER BY is_default DESC, term_name, id',
    [companyId],
  );
  return rows;
}

/**
 * The term is put together before `saveOnce` is called, so a bad number is refused before anything
 * is saved.
 */
function createPaymentTerm(companyId: number, body: unknown): Promise<PaymentTerm> {
  const fields = fieldsOf(body);
  const rate = (value: unknown) => readDecimal(value, { digits: 15, decimals: 4 });
  // Picks the columns by name, so other fields of the body never reach the table. The two flags
  // need a real `true`; the text `true` or a 1 counts as false. An empty `net_days` stays null,
  // but an empty grace period becomes 0.
  const term = {
    term_name: readText(fields.term_name),
    net_days: wholeNumber(fields.net_days),
    discount_percentage: rate(fields.discount_percentage),
    discount_days: wholeNumber(fields.discount_days),
    late_fee_enabled: fields.late_fee_enabled === true,
    late_fee_type: readText(fields.late_fee_type),
    late_fee_amount: rate(fields.late_fee_amount),
    grace_period_days: wholeNumber(fields.grace_period_days) ?? 0,
    is_default: fields.is_default === true,
  };
  return saveOnce(companyId, body, (client) => insertRow<PaymentTerm>(client, 'payment_terms', companyId, term));
}
