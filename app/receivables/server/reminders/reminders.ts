// Reminding customers of what they owe: when somebody asks for it, and each day by the company's settings. Every attempt
// is kept with its invoice.
import { generateMailtoLink } from '../../../documents/server/mail/document-mail.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { validateEmail } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { mailRefusal, sendCompanyMail } from '../../../frame/server/company-mail.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { isOwedSql, unissuedStatuses } from '../../../sales/server/invoices/invoice-kind.ts';
import { loadInvoiceForPdf } from '../../../sales/server/papers.ts';
import { findPayLink } from '../gateways/pay-links.ts';
import { type ReminderType, writeReminder } from './reminder-mail.ts';

export interface SentReminder {
  message: string;
  email: string;
  note?: string;
  /** Opens the user's own mail program, where the company sends nothing by itself. */
  mailto_link?: string;
}

export async function sendReminder(companyId: number, invoiceId: number): Promise<SentReminder> {
  const invoice = await loadInvoiceForPdf(companyId, invoiceId);
  if (!invoice) throw notFound('Invoice not found');
  const email = invoice.customer_email;
  if (!email) throw badRequest('Customer has no email address');
  const status = invoice.status?.toLowerCase() ?? '';
  if (status === 'paid') throw badRequest('Invoice is already paid');
  if (status !== 'draft' && unissuedStatuses.includes(status))
    throw badRequest(`Invoice is ${status}: nothing is owed`);
  const mail = await writeReminder(companyId, invoice, 'manual', await findPayLink(companyId, invoiceId));
  const result = await sendCompanyMail(companyId, { ...mail, to: email });
  const attempt = { companyId, invoiceId, type: 'manual', email, subject: mail.subject } as const;
  if (result.sent) {
    await keepAttempt(attempt);
    return { message: 'Reminder sent successfully', email };
  }
  if (result.cause === 'appPassword') throw mailRefusal('The reminder was not sent', result);
  if (result.cause === 'failed') throw new Refusal(500, `Failed to send reminder: ${result.reason}`);
  await keepAttempt({ ...attempt, error: notConfigured });
  return {
    message: 'Reminder logged (email service not configured)',
    email,
    note: "Enter your mail server in the company's e-mail settings to send actual emails",
    mailto_link: generateMailtoLink(invoice),
  };
}

const notConfigured = 'Email service not configured';

interface Attempt {
  companyId: number;
  invoiceId: number;
  type: ReminderType;
  email: string;
  subject: string;
  /** Why it did not leave. */
  error?: string;
}

async function keepAttempt({ companyId, invoiceId, type, email, subject, error }: Attempt): Promise<void> {
  await query(
    `INSERT INTO invoice_reminders (company_id, invoice_id, reminder_type, email_to, email_subject, success, error_message)
     VALUES ($1, $2, $3, $4, $5, $6, $7)`,
    [companyId, invoiceId, type, email, subject, !error, error ?? null],
  );
}

/** Nobody is written to at night, whenever the computer starts. */
const firstHour = 8;
const timeZone = 'America/New_York';
/** Steps that were missed for longer are over. */
const missedDays = 7;

/** Sends what is due today. One that fails is tried again on the next days, for as long as its step is young. */
export async function processPaymentReminders(now = new Date()): Promise<void> {
  const hour = Number(new Intl.DateTimeFormat('en-US', { hour: 'numeric', hourCycle: 'h23', timeZone }).format(now));
  if (isDemoMode() || hour < firstHour) return;
  for (const due of await findDueReminders(todayLocal())) {
    try {
      await remind(due);
    } catch (error) {
      console.error(`Invoice ${due.invoice_id} could not be reminded of:`, error);
    }
  }
}

interface DueReminder {
  company_id: number;
  invoice_id: number;
  type: ReminderType;
}

async function remind({ company_id: companyId, invoice_id: invoiceId, type }: DueReminder): Promise<void> {
  const invoice = await loadInvoiceForPdf(companyId, invoiceId);
  const email = invoice?.customer_email;
  if (!invoice || !validateEmail(email)) return;
  const mail = await writeReminder(companyId, invoice, type, await findPayLink(companyId, invoiceId));
  const result = await sendCompanyMail(companyId, { ...mail, to: email as string });
  const error = result.sent ? undefined : result.cause === 'noMethod' ? notConfigured : result.reason;
  await keepAttempt({ companyId, invoiceId, type, email: email as string, subject: mail.subject, error });
}

/** Settings are kept as they were sent, so not everything in them is a number of days. */
const wholeDays = "CASE WHEN days ~ '^[0-9]{1,4}$' THEN days::integer END";

/** Whoever has agreed to installments and pays them is not late with the invoice. */
const keepsPlanSql = `EXISTS (
  SELECT FROM payment_plans plan
  WHERE invoice_id = invoice.id AND plan.total_amount - invoice.total_amount + invoice.amount_paid >= (
    SELECT COALESCE(sum(amount_due), 0) FROM payment_plan_installments WHERE payment_plan_id = plan.id AND due_date < $1::date
  )
)`;

/**
 * The newest step of each open invoice that is due since a few days, unless it was sent. A customer's own settings stand
 * in place of the company's, each by itself.
 */
async function findDueReminders(today: string): Promise<DueReminder[]> {
  const { rows } = await query<DueReminder>(
    `SELECT company_id, invoice_id, type
     FROM (
       SELECT DISTINCT ON (invoice.id) invoice.company_id, invoice.id AS invoice_id, step.type
       FROM companies company
       JOIN invoices invoice ON invoice.company_id = company.id
       JOIN customers customer ON customer.id = invoice.customer_id
       CROSS JOIN LATERAL (
         SELECT company.reminder_settings AS usual, COALESCE(customer.reminder_override, '{}') AS own
       ) settings
       CROSS JOIN LATERAL (
         SELECT 'before_' || days AS type, invoice.due_date - ${wholeDays} AS day
         FROM COALESCE(own->>'days_before_due', usual->>'days_before_due') AS days
         UNION ALL
         SELECT 'after_' || days, invoice.due_date + ${wholeDays}
         FROM jsonb_array_elements_text(CASE
           WHEN jsonb_typeof(own->'days_after_due') = 'array' THEN own->'days_after_due'
           WHEN jsonb_typeof(usual->'days_after_due') = 'array' THEN usual->'days_after_due'
           ELSE '[]' END) AS days
       ) step
       WHERE company.is_active AND company.reminder_settings->>'enabled' = 'true' AND own->>'enabled' IS DISTINCT FROM 'false'
         AND customer.email <> '' AND invoice.total_amount > invoice.amount_paid AND ${isOwedSql('invoice')}
         AND invoice.due_date >= COALESCE(company.reminders_since, '-infinity') AND NOT ${keepsPlanSql}
         -- Who was late when the company moved in has been reminded elsewhere.
         AND (invoice.import_batch_id IS NULL OR invoice.due_date >= invoice.created_at::date)
         -- Whoever has just got the invoice needs no reminder of it.
         AND step.day > invoice.invoice_date AND step.day > $2::date AND step.day <= $1::date
       ORDER BY invoice.id, step.day DESC
     ) newest
     WHERE NOT EXISTS (
       SELECT FROM invoice_reminders reminder
       WHERE reminder.invoice_id = newest.invoice_id AND reminder_type = newest.type AND success
     )
     ORDER BY company_id, invoice_id`,
    [today, addDays(today, -missedDays)],
  );
  return rows;
}
