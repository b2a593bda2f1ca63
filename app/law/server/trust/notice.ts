// The notice that tells a client that the firm took money out of trust for itself.
import { todayLocal, toLocalDateStr } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, sumCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { pdfToBuffer } from '../../../nonprofit/server/papers/org-paper.ts';

/**
 * One row for each ledger entry of the transfer. Matter and invoice come from left joins and are
 * null where the entry has none; amount is a decimal string.
 */
interface NoticeRow {
  entry_date: string;
  amount: string;
  voided_at: Date | null;
  void_reason: string | null;
  company_name: string;
  customer_name: string;
  matter: string | null;
  invoice_number: string | null;
  account_name: string;
  trust_regulatory_state: string | null;
}

/** Money that came from several places left by one posting, and the client hears of it once. */
export async function drawNotice(companyId: number, entryId: number): Promise<Buffer> {
  // The given entry leads to its posting, and the posting to all its transfer entries, so the id
  // of any part draws the same notice. An id that belongs to a deposit or to another company finds
  // no rows and ends in the 404 below.
  const { rows } = await query<NoticeRow>(
    `SELECT entry_date, amount, voided_at, void_reason, company.name AS company_name, customer_name,
       matter_number || ' — ' || matter_name AS matter, invoice_number, account_name, trust_regulatory_state
     FROM trust_ledger_entries entry
       JOIN companies company ON company.id = entry.company_id
       JOIN customers customer ON customer.id = entry.customer_id
       JOIN accounts account ON account.id = trust_account_id
       LEFT JOIN matters matter ON matter.id = entry.matter_id
       LEFT JOIN invoices invoice ON invoice.id = related_invoice_id
     WHERE entry.company_id = $1 AND entry_type = 'transfer_to_operating'
       AND posting_id = (SELECT posting_id FROM trust_ledger_entries WHERE id = $2 AND entry_type = 'transfer_to_operating')
     ORDER BY entry.id`,
    [companyId, entryId],
  );
  // Date, client, account and invoice are the same on every entry of a transfer, so the first row
  // speaks for them. Matter and amount differ and are taken from all the rows.
  const [notice] = rows;
  if (!notice) throw notFound('Trust transfer entry not found');
  const { account_name: account, invoice_number: invoice, trust_regulatory_state: state, voided_at } = notice;
  return pdfToBuffer((document) => {
    document.write(notice.company_name, { size: 16, bold: true });
    document.space();
    document.write('NOTICE OF WITHDRAWAL FROM CLIENT TRUST ACCOUNT', { size: 12, bold: true });
    document.space();
    document.write(`Date of notice: ${shortDate(todayLocal())}`);
    document.write(`Client: ${notice.customer_name}`);
    // A part that came from money held for no matter adds no line here, though its amount still
    // counts in the total.
    for (const { matter } of rows) if (matter) document.write(`Matter: ${matter}`);
    document.space();
    document.write(
      `This is to notify you that on ${shortDate(notice.entry_date)}, funds were withdrawn from the client trust account "${account}" and transferred to our operating account${invoice ? ` in payment of invoice ${invoice}` : ''}.`,
    );
    document.space();
    // Added up in whole cents, so no fractions are lost: 200.00 and 200.00 give 400.00.
    const amount = centsToDecimal(sumCents(rows.map((row) => row.amount)));
    document.write(`Amount withdrawn: $${amount}`, { bold: true });
    document.space();
    // A voided transfer still has its notice, marked as such. The moment of voiding is turned into
    // a local day first, because shortDate takes year-month-day text.
    if (voided_at) {
      const voided = `THIS TRANSFER WAS VOIDED on ${shortDate(toLocalDateStr(voided_at))}: ${notice.void_reason ?? ''}`;
      document.write(voided, { bold: true, color: '#cc0000' });
      document.space();
    }
    document.write(
      'A detailed statement of your trust account activity is available on request. If you have any questions about this withdrawal, please contact our office.',
    );
    // The closing sentence needs a state to name, so an account without one ends its notice here.
    if (!state) return;
    document.space();
    document.write(`This notice is provided pursuant to the rules of professional conduct of the state of ${state}.`, {
      size: 8,
      color: '#666666',
    });
  }, 'Notice of withdrawal from trust');
}

/** 3/7/2027 */
export function shortDate(date: string): string {
  // Splitting the text avoids a Date and any shift of day between time zones. Number drops the
  // leading zeros: 2027-02-15 becomes 2/15/2027.
  const [year, month, day] = date.split('-').map(Number);
  return `${month}/${day}/${year}`;
}
