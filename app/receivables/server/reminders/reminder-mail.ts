// What reminders say: the company's own words above the invoice, with its PDF, as invoices go out themselves.
import { formatCurrencyWithSymbol } from '../../../documents/common/currency-symbols.ts';
import type { InvoiceRecord } from '../../../documents/common/paper/document-record.ts';
import {
  generateInvoiceEmailHtml,
  generateInvoiceEmailText,
  type MailWords,
} from '../../../documents/server/mail/document-mail.ts';
import { writeMail } from '../../../documents/server/mail/write-mail.ts';
import { generateInvoicePdfBuffer } from '../../../documents/server/paper/document-pdf.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { CompanyMail } from '../../../frame/server/company-mail.ts';

/** 'manual' when somebody asks for it, else the step that is due. */
export type ReminderType = 'manual' | `before_${number}` | `after_${number}`;

/**
 * Builds the mail without its recipient, which the caller adds. The wording depends on whether the
 * invoice is overdue, while `type` decides only the subject.
 */
export async function writeReminder(
  companyId: number,
  invoice: InvoiceRecord,
  type: ReminderType,
  paymentLink: string | null = null,
): Promise<Omit<CompanyMail, 'to'>> {
  const due = invoice.due_date;
  // Both dates are parsed alike, so plain calendar dates differ by whole days: due on March 5 and
  // read on March 12 gives 7. An invoice due today, or one without a due date, gives 0 and gets
  // the upcoming wording.
  const daysOverdue = due ? (Date.parse(todayLocal()) - Date.parse(due)) / 86_400_000 : 0;
  const mail = await writeMail(companyId, daysOverdue > 0 ? 'reminder_overdue' : 'reminder_upcoming', {
    company_name: invoice.company_name,
    customer_name: invoice.customer_name || 'Valued Customer',
    invoice_number: invoice.invoice_number,
    total_amount: formatCurrencyWithSymbol(invoice.total_amount, invoice.currency),
    due_date: formatDateOnPaper(due) || 'receipt',
    days_overdue: String(daysOverdue),
    payment_link: paymentLink,
  });
  // Subtracted in whole cents to avoid fractions of floating-point numbers: 1234.50 less 1000.00
  // leaves 234.50. An amount that `toCents` answers with null or undefined counts as 0.
  const open = centsToDecimal((toCents(invoice.total_amount) ?? 0) - (toCents(invoice.amount_paid) ?? 0));
  const isManual = type === 'manual';
  const number = invoice.invoice_number;
  // Thousands separators are dropped for the first line of the plain text, so 1,234.50 is written
  // as 1234.50.
  const amount = formatCurrencyWithSymbol(open, invoice.currency).replaceAll(',', '');
  const words = { message: mail.body, hidesBranding: mail.hidesBranding };
  return {
    subject: isManual ? `Payment Reminder: Invoice ${number} - ${invoice.company_name}` : mail.subject,
    text: `Payment reminder for Invoice ${number}. Amount due: ${amount}\n\n${generateInvoiceEmailText(invoice, words)}`,
    html: generatePaymentReminderEmail(invoice, words),
    attachments: [
      {
        filename: `Invoice-${number}.pdf`,
        content: await generateInvoicePdfBuffer(invoice),
        contentType: 'application/pdf',
      },
    ],
  };
}

/**
 * The layout is that of the invoice mail; what makes it a reminder is the message carried in
 * `words`.
 */
export function generatePaymentReminderEmail(invoice: InvoiceRecord, words: MailWords): string {
  return generateInvoiceEmailHtml(invoice, words);
}
