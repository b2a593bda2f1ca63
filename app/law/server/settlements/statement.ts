// What a client signs when a case is settled: how much it brought, and who gets which part.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { drawOrgLetterhead, orgLetterhead, pdfToBuffer, vMoney } from '../../../nonprofit/server/papers/org-paper.ts';
import type { ListedRecovery } from '../../common/billing.ts';

/**
 * Prints the figures as they were stored when the settlement was recorded and works nothing out
 * anew. The status isn't looked at, so the paper can be drawn before the distribution as well as
 * after it.
 */
export async function drawSettlement(companyId: number, id: number): Promise<Buffer> {
  // The joins bring in the names and the percent, which come from the matter and its customer. A
  // matter without a percent prints as 0%.
  const { rows } = await query<ListedRecovery>(
    `SELECT recovery.*, matter_number, matter_name, COALESCE(contingency_percent, 0)::float8 AS contingency_percent,
       customer_name
     FROM contingency_recoveries recovery
       JOIN matters matter ON matter.id = matter_id
       JOIN customers customer ON customer.id = matter.customer_id
     WHERE recovery.id = $1 AND recovery.company_id = $2`,
    [id, companyId],
  );
  const [recovery] = rows;
  if (!recovery) throw notFound('Settlement not found');
  // Loaded before pdfToBuffer, whose callback here draws without awaiting anything.
  const org = await orgLetterhead(companyId);
  return pdfToBuffer((document) => {
    drawOrgLetterhead(document, org);
    document.space(30);
    document.write('Settlement Statement', { size: 16, bold: true });
    document.space(10);
    document.style = { size: 10 };
    document.write(`Client: ${recovery.customer_name}`);
    document.write(`Matter: ${recovery.matter_number} — ${recovery.matter_name}`);
    document.write(`Date of recovery: ${formatDateOnPaper(recovery.recovery_date)}`);
    document.space(16);
    // The rows run from the gross down to the net: $100,000 less $4,000 of costs and $31,680 of
    // fee leaves $64,320.
    document.table(
      [{ title: 'What' }, { title: 'Amount', width: 110, isAmount: true }],
      [
        ['Gross recovery', vMoney(recovery.gross_recovery)],
        ['Less: case costs reimbursed to the firm', vMoney(recovery.case_costs_reimbursed)],
        [`Less: firm fee (${recovery.contingency_percent}%)`, vMoney(recovery.firm_fee)],
        ['Net to client', vMoney(recovery.client_net)],
      ],
      true,
    );
    document.space(16);
    document.write('I have read this statement and agree with the distribution of the settlement as it is shown here.');
    document.signature(recovery.customer_name, 'Date');
  }, `Settlement statement ${recovery.matter_number}`);
}
