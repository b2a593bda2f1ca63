// What an invoice says of itself: its balance and payment status follow from total and amount paid.
import { invalidateReportCache } from '../../../../ledger/server/journal/balances.ts';
import { customerNameSql, type FoundRow, invoiceDocument, type RepairKind, usd } from '../kind.ts';
import { keepRows } from '../snapshot.ts';

/**
 * Amounts arrive as strings, and both stored fields may be null. The two expected fields are
 * worked out by the query from total and amount paid, and are not columns of the invoice.
 */
interface StaleInvoice extends FoundRow {
  invoice_number: string;
  balance_due: string | null;
  payment_status: string | null;
  expected_balance: string;
  expected_status: string;
}

/**
 * Compared as numbers, since "60" and "60.00" are the same balance but different strings. Null is
 * tested first because `Number(null)` is 0, and a blank balance on a fully paid invoice would
 * otherwise pass as right.
 */
const isBalanceStale = ({ balance_due, expected_balance }: StaleInvoice) =>
  balance_due === null || Number(balance_due) !== Number(expected_balance);
const isStatusStale = (invoice: StaleInvoice) => invoice.payment_status !== invoice.expected_status;

/**
 * The order of the cases matters: an invoice of 0 with nothing paid is `unpaid`, because that test
 * comes first. With a total of 100 and 40 paid, 60 and `partial` are expected. A rest of up to
 * half a cent still counts as `paid`. `IS DISTINCT FROM` lets blank stored values count as wrong,
 * where a plain `<>` would yield null and skip them.
 */
export const invoiceBalances: RepairKind<StaleInvoice> = {
  key: 'invoice_balance_stale',
  title: 'Invoices with a wrong balance or payment status',
  what: "Invoices whose stored balance or payment status doesn't follow from their total and what was paid.",
  why: 'Earlier versions and imports changed an invoice without working out both anew.',
  prefix: 'inv',
  itemType: 'invoice',
  find: `
    SELECT invoice.id, invoice_number, invoice_date AS date, total_amount AS amount, ${customerNameSql} AS party,
      balance_due, payment_status, expected_balance, expected_status
    FROM invoices invoice
    CROSS JOIN LATERAL (SELECT total_amount - amount_paid AS expected_balance) balance
    CROSS JOIN LATERAL (SELECT CASE
      WHEN amount_paid <= 0 THEN 'unpaid' WHEN expected_balance <= 0.005 THEN 'paid' ELSE 'partial'
    END AS expected_status) status
    LEFT JOIN customers customer ON customer.id = customer_id
    WHERE invoice.company_id = $1 AND ($2::integer[] IS NULL OR invoice.id = ANY ($2))
      AND (balance_due IS DISTINCT FROM expected_balance OR payment_status IS DISTINCT FROM expected_status)`,
  told: {
    history: 'Stored balance due and payment status recalculated (no journal entry)',
    undo: "The invoice's previous stored balance due and payment status are put back, and the item appears in the scan again.",
  },
  describe: (invoice) => {
    const { id, invoice_number, balance_due, expected_balance, payment_status, expected_status } = invoice;
    const stored = balance_due === null ? 'blank' : usd(balance_due);
    const status = payment_status === null ? 'blank' : `"${payment_status}"`;
    // A field that is right yields `false` and is filtered out below, so the sentence names only
    // what differs.
    const parts = [
      isBalanceStale(invoice) && `balance due ${stored} (should be ${usd(expected_balance)})`,
      isStatusStale(invoice) && `payment status ${status} (should be "${expected_status}")`,
    ];
    return { document: invoiceDocument(id, invoice_number), problem: `Stored ${parts.filter(Boolean).join(' and ')}.` };
  },
  async plan(client, scope, invoice) {
    const { id, invoice_number, balance_due, payment_status, expected_balance, expected_status } = invoice;
    // Both fields are listed as changes even if only one is stale, because the update in
    // `carryOut` works out both. No date or lines are given, as nothing is posted.
    return {
      action: 'metadata',
      date: null,
      adjusted: false,
      note: "Only the invoice's stored balance due and payment status change. No journal entry is posted.",
      description: `Recalculate Invoice ${invoice_number}: balance due ${usd(expected_balance)}, payment status "${expected_status}"`,
      lines: [],
      changes: [
        { field: 'Balance due', from: balance_due === null ? null : usd(balance_due), to: usd(expected_balance) },
        { field: 'Payment status', from: payment_status, to: expected_status },
      ],
      async carryOut() {
        const columns = ['balance_due', 'payment_status', 'total_amount', 'amount_paid'];
        const { rows } = await keepRows(client, [{ table: 'invoices', ids: [id], columns }], async () => {
          // The table works both out whenever the total is written.
          await client.query('UPDATE invoices SET total_amount = total_amount WHERE id = $1', [id]);
          // Runs on the same client as the update and after it, so reports don't go on using
          // figures from before the change.
          await invalidateReportCache(scope.companyId, client);
        });
        // One id is watched, so the first row is the invoice.
        const [kept] = rows;
        // All four columns were recorded, but only balance and status are listed as the ones to
        // put back, in keeping with the undo text above. Total and amount paid go into the guard
        // with them, because the two stored values follow from those.
        return {
          reopenedYears: [],
          snapshot: { rows: [{ ...kept!, columns: ['balance_due', 'payment_status'], guard: columns }] },
        };
      },
    };
  },
};
