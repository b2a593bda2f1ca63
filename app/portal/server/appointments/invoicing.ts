// The end of an appointment: its invoice, which takes the money that was paid before.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { insertInvoice } from '../../../sales/server/invoices/invoices.ts';
import { applyPayment } from './applied-payments.ts';
import { type AppointmentRow, holdAppointment } from './appointments.ts';
import { refuseReadOnly } from './charges.ts';

export interface InvoicedAppointment {
  /**
   * These fields answer both a first call and a repeated one, since readInvoice builds them in
   * either case.
   */
  invoice_id: number;
  invoice_number: string;
  total_amount: number;
}

/** Repeated, it answers the invoice that there is. */
export function completeAndInvoice(author: Author, id: number): Promise<InvoicedAppointment> {
  const { companyId, actor } = author;
  // Invoice, applied payment and new status belong to one transaction: if a step throws, the
  // appointment isn't left as invoiced without its invoice, or the other way round.
  return journalTransaction(async (client) => {
    await refuseReadOnly(client, companyId);
    const appointment = await holdAppointment(client, companyId, id);
    // This has to come before refuseIfOver. An appointment that has its invoice also has the
    // status "invoiced", which would be refused there, and a repeated request would get an error
    // instead of its invoice.
    if (appointment.invoice_id !== null) return readInvoice(client, appointment.invoice_id);
    refuseIfOver(appointment);
    // An appointment without a product compares with null and finds no row; its title is used
    // then, and failing that the plain word "Appointment".
    const { rows } = await client.query<{ name: string }>('SELECT name FROM products WHERE id = $1', [
      appointment.product_id,
    ]);
    const what = rows[0]?.name ?? appointment.title ?? 'Appointment';
    // A single line at the agreed price, without tax, due on the day it is issued. refuseIfOver
    // has made sure that customer and price aren't null.
    const invoice = await insertInvoice(
      client,
      author,
      {
        customer_id: appointment.customer_id,
        status: 'sent',
        invoice_date: todayLocal(),
        due_date: todayLocal(),
        items: [
          {
            product_id: appointment.product_id,
            description: `${what}, ${formatDateOnPaper(appointment.appointment_date)}`,
            quantity: 1,
            unit_price: appointment.price,
            tax_rate: 0,
          },
        ],
      },
      'program',
    );
    // Needs the id of the new invoice, so it can't come earlier. Without an earlier payment the
    // step is skipped.
    if (appointment.payment_id !== null) await applyPayment(client, author, appointment.payment_id, invoice.id);
    await client.query(
      `UPDATE appointments SET status = 'invoiced', invoice_id = $2, updated_at = now() WHERE id = $1`,
      [id, invoice.id],
    );
    const summary = `Appointment on ${appointment.appointment_date} invoiced: ${invoice.invoice_number}`;
    auditChange(client, companyId, actor, 'appointment', id, 'update', summary);
    // Read back from the table, so the caller gets the number and total as stored.
    return readInvoice(client, invoice.id);
  });
}

function refuseIfOver({ status, customer_id, price, awaits_payment }: AppointmentRow): void {
  // The status goes into the message with a hyphen: "no_show" reads "no-show".
  if (['cancelled', 'no_show', 'invoiced'].includes(status))
    throw badRequest(`This appointment is ${status.replace('_', '-')} and cannot be invoiced`);
  if (awaits_payment)
    throw badRequest('Stripe has not said yet whether this appointment was paid. Please try again in half an hour.');
  if (customer_id === null) throw badRequest('Choose the customer of this appointment first');
  // Only a missing price is refused; a price of zero passes.
  if (price === null) throw badRequest('Enter the price of this appointment first');
}

async function readInvoice(client: Transaction, id: number): Promise<InvoicedAppointment> {
  const { rows } = await client.query<{ invoice_number: string; total_amount: string }>(
    'SELECT invoice_number, total_amount FROM invoices WHERE id = $1',
    [id],
  );
  // The total arrives as text and is turned into a number: "120.50" becomes 120.5. The row must
  // exist, as the id comes from the appointment or from the insert just done.
  return { invoice_id: id, invoice_number: rows[0]!.invoice_number, total_amount: Number(rows[0]!.total_amount) };
}
