// Imported commissions don't say what the trips cost. Where an invoice stands behind one, its total does.
import { database, type Runner } from '../../../frame/server/database.ts';
import type { GrossPreview } from '../../common/history.ts';

/** An invoice has posted one of the booking's entries, or stands for a line of it. */
const linkedSql = `
  SELECT booking.id, booking.customer_id, booking.travel_start, count(DISTINCT invoice.id)::integer AS invoices,
    min(invoice_number) AS invoice_number, min(total_amount) AS gross
  FROM travel_bookings booking
    LEFT JOIN travel_booking_entries made ON booking_id = booking.id AND role = 'earned'
    LEFT JOIN (
      SELECT id, transaction_id, invoice_number, total_amount FROM invoices WHERE company_id = $1 AND transaction_id IS NOT NULL
      UNION ALL
      SELECT invoices.id, line.transaction_id, invoice_number, total_amount
      FROM invoices JOIN transaction_entries line ON line.id = journal_line_id WHERE invoices.company_id = $1
    ) invoice ON invoice.transaction_id = made.transaction_id
  WHERE booking.company_id = $1 AND synthesized_from_import AND gross_trip_cost IS NULL
  GROUP BY booking.id`;

export async function previewGross(companyId: number): Promise<GrossPreview> {
  const { rows } = await database.query<GrossPreview['bookings'][number] & { invoices: number }>(
    `SELECT linked.id, customer_name AS guest_name, travel_start, invoice_number, gross, invoices
     FROM (${linkedSql}) linked LEFT JOIN customers ON customers.id = customer_id
     ORDER BY travel_start DESC, linked.id`,
    [companyId],
  );
  return {
    bookings: rows.filter(({ invoices }) => invoices === 1).map(({ invoices: _, ...booking }) => booking),
    without_invoice: rows.filter(({ invoices }) => invoices === 0).length,
    with_several_invoices: rows.filter(({ invoices }) => invoices > 1).length,
  };
}

/** A cost that somebody has typed since the preview stays. */
export async function fillGross(client: Runner, companyId: number): Promise<number> {
  const { rowCount } = await client.query(
    `UPDATE travel_bookings booking SET gross_trip_cost = gross, updated_at = now()
     FROM (${linkedSql}) linked
     WHERE linked.id = booking.id AND invoices = 1 AND booking.gross_trip_cost IS NULL`,
    [companyId],
  );
  return rowCount;
}
