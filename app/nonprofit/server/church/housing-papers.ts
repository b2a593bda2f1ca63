// What the board adopts, and what the minister needs for the tax return.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import type { HousingEstimate } from '../../common/commitments.ts';
import { drawOrgLetterhead, type Letterhead, pdfToBuffer, vMoney } from '../papers/org-paper.ts';

/**
 * Uses only what the board decides: the minister, year, amount, kind of home and date. The
 * estimated figures that come with the allowance are not printed here.
 */
export function drawResolution(org: Letterhead, allowance: HousingEstimate): Promise<Buffer> {
  const { minister_name: minister, tax_year: year, resolution_body: body } = allowance;
  const day = formatDateOnPaper(allowance.resolution_date);
  const amount = vMoney(allowance.designated_amount);
  // The phrase continues the sentence "is designated as a housing allowance for" below, so a new
  // wording must fit there. Anything but a parsonage gets the general one.
  const home =
    allowance.home_type === 'parsonage'
      ? 'the use of a parsonage, and for the upkeep of it'
      : 'providing and maintaining a home';
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(30);
    document.write('Resolution: Minister’s Housing Allowance', { size: 14, bold: true });
    document.space(10);
    // The paragraphs below name no size of their own and rely on this; the heading above sets its
    // own.
    document.style = { size: 11 };
    document.write(`Adopted by the ${body} on ${day}.`);
    document.space();
    document.write(
      `Whereas section 107 of the Internal Revenue Code lets a minister of the gospel exclude from gross income a housing allowance that was designated in advance as part of the minister's pay; and whereas ${minister} serves ${org.name} as a minister;`,
    );
    document.space();
    // The later of the two dates applies because the allowance has to be designated in advance: a
    // resolution of January 2, 2027 covers pay from that day, not from January 1.
    document.write(
      `Resolved, that of the compensation paid to ${minister} in ${year}, ${amount} is designated as a housing allowance for ${home}, from January 1, ${year} or the date of this resolution, whichever is later.`,
    );
    document.space();
    document.write(
      `Resolved further, that this designation stays in force for later years until it is changed by the ${body}.`,
    );
    document.signature('Chair', 'Date');
    document.signature('Secretary', 'Date');
  }, `Housing allowance resolution ${year}`);
}

/**
 * Prints figures that were worked out before and calculates nothing itself. With 24,000 designated
 * and paid and 20,000 spent, it shows 20,000 as excluded and 4,000 as taxable.
 */
export function drawHousingStatement(org: Letterhead, allowance: HousingEstimate): Promise<Buffer> {
  const { minister_name: minister, tax_year: year } = allowance;
  // Null means that the minister has not given the figure yet; a reported zero is printed as an
  // amount.
  const reported = (amount: string | null) => (amount === null ? 'not reported' : vMoney(amount));
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(30);
    document.write(`Housing Allowance Statement ${year}`, { size: 14, bold: true });
    document.space(10);
    document.style = { size: 11 };
    document.write(`For ${minister}`);
    document.space();
    // The rental value plays no part in the estimate for a parsonage, so its row is left out
    // rather than shown as not reported.
    const isParsonage = allowance.home_type === 'parsonage';
    document.table(
      [{ title: 'What' }, { title: 'Amount', width: 110, isAmount: true }],
      [
        [
          `Designated by the ${allowance.resolution_body} on ${formatDateOnPaper(allowance.resolution_date)}`,
          vMoney(allowance.designated_amount),
        ],
        ['Paid as housing allowance during the year', vMoney(allowance.amount_paid)],
        ['Housing expenses that you reported', reported(allowance.actual_expenses)],
        ...(isParsonage
          ? []
          : [['Fair rental value of the home and utilities', reported(allowance.fair_rental_value)]]),
        ['Estimated part that can be excluded from income', vMoney(allowance.excludable_estimate)],
        ['Estimated part that is taxable', vMoney(allowance.taxable_excess)],
      ],
    );
    document.space();
    // A missing figure cannot lower the estimate yet, so the excluded part may shrink once it is
    // known.
    if (!allowance.complete)
      document.write('The estimate will change once the missing figures are known.', { size: 10, bold: true });
    document.write(
      'You can exclude no more than the least of the amount designated, what you actually spent on housing, and the fair rental value of the home with its utilities. The allowance is still subject to self-employment tax.',
      { size: 10 },
    );
    // An empty name falls back to Treasurer just as a missing one does, so a letterhead without a
    // signer still gives a line to sign.
    document.signature(org.statement_signer_name || 'Treasurer', org.statement_signer_title || '');
  }, `Housing allowance statement ${year}`);
}
