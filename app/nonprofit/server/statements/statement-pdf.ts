// The written acknowledgement that donors need for their tax return.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { drawOrgLetterhead, type OrgPaper, pdfToBuffer, vMoney } from '../papers/org-paper.ts';
import type { StatementData } from './statement-data.ts';

/**
 * Draws from top to bottom, so the order of the calls is the order on paper. The sections for
 * goods and for returns draw nothing, not even their spacing, when the donor has none; the section
 * for money is there in any case.
 */
export function renderContributionStatementPdf(data: StatementData): Promise<Buffer> {
  const { org, year, donor } = data;
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(28);
    drawAddress(document, data);
    document.space(24);
    document.write(`Contribution Statement ${year}`, { size: 14, bold: true });
    document.space(6);
    document.style = { size: 10 };
    // The period is the full calendar year, matching the days by which the gifts were selected,
    // while the date of writing is the day on which the PDF is made. The same statement drawn on
    // another day therefore differs here.
    document.write(`Gifts from January 1 to December 31, ${year}. Written on ${formatDateOnPaper(todayLocal())}.`);
    document.space();
    drawMoney(document, data);
    drawGoods(document, data);
    drawReturns(document, data);
    document.space();
    document.write(acknowledgement(data));
    document.space();
    document.write('Please keep this statement for your tax records. Thank you for your generosity.');
    // Empty parts are dropped, so a name without a title signs with the name alone. With neither,
    // 'Treasurer' stands in.
    const signer = [org.statement_signer_name, org.statement_signer_title].filter((text) => text);
    document.signature(...(signer.length > 0 ? (signer as string[]) : ['Treasurer']));
  }, `Contribution statement ${year} for ${donor.donor_name}`);
}

function drawAddress(document: OrgPaper, { donor }: StatementData): void {
  // Filtering at both levels avoids stray commas and blanks: Austin, TX and 78701 give 'Austin, TX
  // 78701', and without a city it is 'TX 78701'. With nothing known it is an empty string, which
  // the loop below skips like any other empty line.
  const place = [donor.city, [donor.state, donor.postal_code].filter(Boolean).join(' ')].filter(Boolean).join(', ');
  const lines = [donor.donor_name, donor.address_line1, donor.address_line2, place];
  for (const line of lines) if (line) document.write(line, { size: 11 });
}

/**
 * Lists every gift of money at its full amount, so the total is what was given before anything is
 * taken off for returns. A year with goods only gets a sentence instead of an empty table.
 */
function drawMoney(document: OrgPaper, { cash, totalCash }: StatementData): void {
  if (cash.length === 0) {
    document.write('No gifts of money were recorded for this year.');
    return;
  }
  // A gift without a fund is shown as 'Contribution', and a missing reference leaves its cell
  // blank, so that each row has four cells to match the columns.
  const rows = cash.map((gift) => [
    formatDateOnPaper(gift.contribution_date),
    gift.fund_name ?? 'Contribution',
    gift.reference_number ?? '',
    vMoney(gift.amount),
  ]);
  document.table(
    [
      { title: 'Date', width: 80 },
      { title: 'Given to' },
      { title: 'Reference', width: 110 },
      { title: 'Amount', width: 90, isAmount: true },
    ],
    [...rows, ['Total', '', '', vMoney(totalCash)]],
    true,
  );
}

/** Goods are described and never valued: that is for the donor. */
function drawGoods(document: OrgPaper, { noncash }: StatementData): void {
  if (noncash.length === 0) return;
  document.space(18);
  document.write('Gifts of goods', { size: 11, bold: true });
  document.space(4);
  document.table(
    [{ title: 'Date', width: 80 }, { title: 'What was given' }],
    noncash.map((gift) => [formatDateOnPaper(gift.contribution_date), gift.noncash_description ?? 'Goods']),
  );
}

/**
 * The table shows the estimated value as recorded, but the sum below it counts at most the gift
 * itself. For gifts of 100 with a dinner of 30 and 20 with a dinner of 50, the rows say 30 and 50,
 * while 30 + 20 = 50 is taken off.
 */
function drawReturns(document: OrgPaper, { cash, anyQuidProQuo, totalGoodsServices, deductibleTotal }: StatementData) {
  if (!anyQuidProQuo) return;
  document.space(18);
  document.write('What you received in return', { size: 11, bold: true });
  document.space(4);
  const returned = cash.filter((gift) => gift.is_quid_pro_quo);
  document.table(
    [
      { title: 'Date', width: 80 },
      { title: 'Goods or services' },
      { title: 'Given', width: 80, isAmount: true },
      { title: 'Estimated value', width: 90, isAmount: true },
    ],
    returned.map((gift) => [
      formatDateOnPaper(gift.contribution_date),
      gift.goods_services_description ?? 'Goods or services',
      vMoney(gift.amount),
      vMoney(gift.goods_services_fmv),
    ]),
  );
  document.space(6);
  // The deductible amount covers all gifts of money in the year, including those that brought
  // nothing in return, and not just the rows of this table.
  document.write(
    `Only what exceeds that value can be deducted: ${vMoney(deductibleTotal)} of your gifts, after ${vMoney(totalGoodsServices)}.`,
    { bold: true },
  );
}

/**
 * The wording has to fit the rest of the page: once returns are listed above, the sentence may
 * speak only of the other contributions. The clause on religious benefits is added for a company
 * that has church funds.
 */
function acknowledgement({ anyQuidProQuo, isChurch }: StatementData): string {
  const others = anyQuidProQuo ? 'the other contributions' : 'these contributions';
  const exception = isChurch ? ', other than intangible religious benefits' : '';
  return `No goods or services were provided in return for ${others}${exception}.`;
}
