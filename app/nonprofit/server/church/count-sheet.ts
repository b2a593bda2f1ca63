// What the counters sign, and what the bank gets to see with the deposit.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { methodNames, type OfferingBatch } from '../../common/church.ts';
import { drawOrgLetterhead, type Letterhead, pdfToBuffer, vMoney } from '../papers/org-paper.ts';

/**
 * Draws from top to bottom inside the callback: the heading, a row for each gift, the totals of
 * the deposit, then the lines to sign. The totals come ready from the batch and are not added up
 * again from the rows.
 */
export function drawCountSheet(org: Letterhead, batch: OfferingBatch): Promise<Buffer> {
  const { totals, loose_cash: loose, gifts } = batch;
  const day = formatDateOnPaper(batch.batch_date);
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(18);
    document.write('Offering Count Sheet', { size: 14, bold: true });
    document.space(4);
    // Without a description only the day is printed, with no dash after it.
    document.write([day, batch.description].filter(Boolean).join(' — '), { size: 10 });
    document.write(`Deposit to: ${batch.deposit_account_name ?? 'not chosen yet'}`, { size: 10 });
    document.write(batch.status === 'posted' ? 'Posted' : 'Not posted yet', { size: 10 });
    document.space();
    // The five cells must keep the order of the columns below. A check numbered 1024 adds #1024
    // after its method; without a number the method stands alone.
    const rows = gifts.map((gift) => [
      gift.envelope_number ?? '',
      gift.donor_name,
      gift.fund_name,
      [methodNames[gift.method], gift.check_number && `#${gift.check_number}`].filter(Boolean).join(' '),
      vMoney(gift.amount),
    ]);
    // The amount is converted before it is compared, and a plate without loose cash gets no row.
    if (Number(loose) > 0) rows.push(['', 'Loose plate cash', batch.loose_cash_fund_name ?? '', 'Cash', vMoney(loose)]);
    document.table(
      [
        { title: 'Env #', width: 44 },
        { title: 'Member' },
        { title: 'Fund', width: 120 },
        { title: 'Method', width: 84 },
        { title: 'Amount', width: 74, isAmount: true },
      ],
      rows,
    );
    document.space();
    document.table(
      [{ title: 'Deposit' }, { title: 'Amount', width: 90, isAmount: true }],
      [
        ['Currency and coin', vMoney(totals.cash)],
        ['Checks', vMoney(totals.check)],
        ...(totals.other > 0 ? [['Electronic', vMoney(totals.other)]] : []),
        ['Total', vMoney(totals.total)],
      ],
      true,
    );
    // There are two lines to sign even if no counter is named; a missing second name prints as
    // Counter 2.
    for (const [index, name] of [batch.counted_by_1, batch.counted_by_2].entries())
      document.signature(name ? `${name}, counter ${index + 1}` : `Counter ${index + 1}`);
  }, `Count sheet ${batch.batch_date}`);
}
