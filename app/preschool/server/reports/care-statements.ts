// What each family has paid for care in a year, for its tax return. What agencies paid isn't the family's.
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { sumCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { drawOrgLetterhead, orgLetterhead, pdfToBuffer, vMoney } from '../../../nonprofit/server/papers/org-paper.ts';
import type { StatementRow, TaxStatements } from '../../common/preschool.ts';
import { getPsSettings } from '../records/settings.ts';

/** The year asked for, or the one before this. */
function readYear(value: string | undefined): number {
  // Left out or empty, the value becomes NaN or 0 and fails the test below, so during 2025 the
  // answer is 2024.
  const year = Number(value);
  return Number.isInteger(year) && year > 0 && year < 10_000 ? year : Number(todayLocal().slice(0, 4)) - 1;
}

/** Money counts in the year in which it was paid, and what went back to the family in the year in which it did. */
export async function psTaxStatementRows(
  companyId: number,
  year: number,
  familyId: number | null = null,
): Promise<StatementRow[]> {
  // Payments count as plus and refunds as minus, each on its own day: 500 paid in December and 100
  // returned in January give 500 for the first year and -100 for the next. UNION ALL matters,
  // since plain UNION would merge two equal payments of one day. The sum goes to the customer
  // billed, not to the child's present family, and a family without any movement in the year gets
  // no row.
  const { rows } = await query<StatementRow>(
    `SELECT family.id AS customer_id, customer_name, email, address, city, state, zip, paid::float8 AS paid, (
         SELECT string_agg(first_name || ' ' || last_name, ', ' ORDER BY first_name, child.id)
         FROM ps_children child WHERE family_customer_id = family.id OR id IN (
           -- Whom it has paid for may belong to another family by now.
           SELECT child_id FROM ps_billed_children JOIN ps_billed_invoices USING (invoice_id) WHERE billed_customer_id = family.id
         )
       ) AS children
     FROM (
       SELECT family_id, sum(amount) AS paid
       FROM (
         SELECT billed_customer_id AS family_id, amount, day
         FROM ps_billed_invoices billed JOIN (
           SELECT invoice_id, amount, payment_date AS day FROM invoice_payment_rows WHERE company_id = $1
           UNION ALL
           SELECT invoice_id, -refund_amount, transaction_date
           FROM payment_refunds refund JOIN transactions entry ON entry.id = transaction_id WHERE refund.company_id = $1
         ) payment ON payment.invoice_id = billed.invoice_id
         WHERE billed.company_id = $1 AND kind = 'family'
         UNION ALL
         -- Money that was never used went back too, but hasn't counted as paid.
         SELECT customer_id, -refund_amount, refund_date FROM customer_refunds
         WHERE company_id = $1 AND credit_id IS NOT NULL
           AND customer_id IN (SELECT billed_customer_id FROM ps_billed_invoices WHERE company_id = $1 AND kind = 'family')
       ) movement
       WHERE day BETWEEN make_date($2, 1, 1) AND make_date($2, 12, 31) GROUP BY family_id
     ) year JOIN customers family ON family.id = family_id
     WHERE ($3::integer IS NULL OR family.id = $3) ORDER BY customer_name, family.id`,
    [companyId, year, familyId],
  );
  return rows;
}

export async function listStatements(companyId: number, asked: string | undefined): Promise<TaxStatements> {
  const year = readYear(asked);
  const [rows, org] = await Promise.all([psTaxStatementRows(companyId, year), orgLetterhead(companyId)]);
  // Adding in whole cents avoids the drift of fractions: 0.1 and 0.2 become 10 and 20, and 30 /
  // 100 is 0.3.
  const total = sumCents(rows.map(({ paid }) => paid)) / 100;
  // Either number will do, as on the drawn statement.
  return { year, rows, total, provider_ein_missing: !(org.ein || org.tax_id) };
}

type FamilyRow = Pick<StatementRow, 'customer_name' | 'address' | 'city' | 'state' | 'zip'>;

export async function drawStatement(
  companyId: number,
  familyId: number,
  asked: string | undefined,
): Promise<{ name: string; content: Buffer }> {
  const year = readYear(asked);
  // The family is read by itself because the statement query gives no row for a year without
  // payments, and such a statement is still drawn. The company condition keeps out another
  // company's customers.
  const { rows } = await query<FamilyRow>(
    'SELECT customer_name, address, city, state, zip FROM customers WHERE id = $1 AND company_id = $2',
    [familyId, companyId],
  );
  const [family] = rows;
  if (!family) throw notFound('Family not found');
  // With no row for the family, statement is undefined, which the drawing below turns into a dash
  // and a zero.
  const [[statement], org, settings] = await Promise.all([
    psTaxStatementRows(companyId, year, familyId),
    orgLetterhead(companyId),
    getPsSettings(companyId),
  ]);
  // The callback writes from top to bottom, so the order of its calls is the order on the page.
  const content = await pdfToBuffer((document) => {
    const title = { size: 13, bold: true, align: 'center' } as const;
    drawOrgLetterhead(document, org);
    if (settings.provider_license_number) document.write(`Child care license #: ${settings.provider_license_number}`);
    document.space(18);
    document.write(`${year} Child Care Payment Statement`, title);
    document.space(18);
    document.style = { size: 10 };
    document.write(family.customer_name, { bold: true });
    // Empty address lines are skipped, so they leave no gap.
    for (const line of [family.address, placeOf(family)]) if (line) document.write(line);
    document.space();
    document.write(`Child(ren): ${statement?.children || '—'}`);
    document.space(7);
    // The amount is net of refunds, so it can be below what was received in the year.
    const paid = vMoney(statement?.paid ?? 0);
    document.write(`Total paid for care from January 1 to December 31, ${year}: ${paid}`, { size: 12, bold: true });
    document.space();
    document.write(
      'Care provider information for IRS Form 2441 (Child and Dependent Care Expenses) and dependent care FSA claims:',
    );
    document.space(5);
    document.write(`Provider name: ${org.name ?? ''}`);
    // postal_code wins over zip when both are filled, and empty parts leave no stray commas.
    const address = [org.address, org.city, org.state, org.postal_code || org.zip].filter(Boolean).join(', ');
    document.write(`Address: ${address}`);
    // Without either number, a blank of 16 underscores is printed in its place.
    document.write(`Taxpayer identification number (EIN): ${org.ein || org.tax_id || '_'.repeat(16)}`);
    document.space();
    document.write(
      'This statement reflects payments received from your family during the year. Amounts paid by a subsidy program or third party on your behalf are not included. Please keep it with your tax records.',
      { size: 9, color: '#666666' },
    );
    document.space(24);
    document.write(`${'_'.repeat(30)}${' '.repeat(10)}Date: ${'_'.repeat(14)}`);
    // A title is used only together with a name. With a title alone both parts drop out, and the
    // line reads 'Authorized signer'.
    const signer = [org.statement_signer_name, org.statement_signer_name && org.statement_signer_title];
    document.write(signer.filter(Boolean).join(', ') || 'Authorized signer');
  }, `${year} child care statement for ${family.customer_name}`);
  // Each run of characters other than ASCII letters and digits becomes one hyphen, so "Smith &
  // Jones" gives "Smith-Jones". Accented letters are replaced as well.
  const name = family.customer_name.replace(/[^A-Za-z0-9]+/g, '-');
  return { name: `child-care-statement-${year}-${name}.pdf`, content };
}

/**
 * Gives an empty text when all three are empty, which the loop in drawStatement then skips.
 */
const placeOf = ({ city, state, zip }: FamilyRow) => [city, state, zip].filter(Boolean).join(', ');
