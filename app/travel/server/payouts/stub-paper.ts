// The itemised stub that an agent gets with the payment.
import { drawOrgLetterhead, orgLetterhead, pdfToBuffer } from '../../../nonprofit/server/papers/org-paper.ts';
import { type PayoutRunDetail, payoutStub } from '../../common/payouts.ts';

/**
 * Lays out the stub from top to bottom: letterhead, title, facts, bookings, adjustments, totals.
 * payoutStub has prepared the texts, so nothing is calculated here. The letterhead is fetched
 * beforehand because the drawing callback doesn't wait for anything.
 */
export async function drawPayoutStub(companyId: number, run: PayoutRunDetail): Promise<Buffer> {
  const stub = payoutStub(run);
  const org = await orgLetterhead(companyId);
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(26);
    document.write(stub.title, { size: 16, bold: true });
    document.space(8);
    document.style = { size: 10 };
    for (const [label, value] of stub.facts) document.write(`${label}: ${value}`);
    document.space(14);
    // A table without rows is left out together with its heading. The cells follow the order of
    // the columns above them, so a new column needs a change in both lists.
    if (stub.bookings.length > 0)
      document.table(
        [
          { title: 'Travel date', width: 60 },
          { title: 'Guest' },
          { title: 'Supplier' },
          { title: 'Reference', width: 60 },
          { title: 'Commission', width: 66, isAmount: true },
          { title: 'Share', width: 32, isAmount: true },
          { title: 'Paid', width: 66, isAmount: true },
        ],
        stub.bookings.map(({ date, guest, supplier, reference, commission, percent, share }) => [
          ...[date, guest, supplier, reference, commission, percent, share],
        ]),
      );
    if (stub.adjustments.length > 0) {
      document.space(12);
      document.table(
        [{ title: 'Adjustment' }, { title: 'Amount', width: 90, isAmount: true }],
        stub.adjustments.map(({ description, amount }) => [description, amount]),
      );
    }
    document.space(12);
    // The totals are drawn in any case, under blank column titles. The run's id is added only to
    // the name passed to pdfToBuffer, not to the title on the paper.
    document.table([{ title: '' }, { title: '', width: 110, isAmount: true }], stub.totals, true);
  }, `${stub.title} ${run.id}`);
}
