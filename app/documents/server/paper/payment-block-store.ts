// The company's details for customers who don't pay online, as its settings keep them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { type PaymentBlock, paymentBlockFields } from '../../common/paper/payment-block.ts';

export async function readPaymentBlock(client: Runner, companyId: number): Promise<PaymentBlock | null> {
  const { rows } = await client.query<PaymentBlock>(
    'SELECT * FROM company_invoice_payment_block WHERE company_id = $1',
    [companyId],
  );
  return rows[0] ?? null;
}

/** For e-mails and PDFs, which go out without it when it can't be read. Never rejects. */
export async function loadInvoicePaymentBlock(
  companyId: number,
  client: Runner = database,
): Promise<PaymentBlock | null> {
  try {
    return await readPaymentBlock(client, companyId);
  } catch (error) {
    console.warn('The payment block of a company could not be read:', error);
    return null;
  }
}

/**
 * Replaces the block whole: what the body leaves out is emptied. Customers send their money where it says, so the audit log
 * keeps what it said before.
 */
export async function savePaymentBlock(companyId: number, body: unknown, actor: Actor): Promise<PaymentBlock> {
  const fields = fieldsOf(body);
  const texts = paymentBlockFields.map((name) => {
    const text = readText(fields[name]);
    // Whoever types the whole number of an account keeps it to themselves.
    return name === 'ach_account_number_last4' ? text?.replace(/[\s-]/g, '').slice(-4) : text;
  });
  return transaction(async (client) => {
    await client.query('SELECT FROM companies WHERE id = $1 FOR NO KEY UPDATE', [companyId]);
    const before = await readPaymentBlock(client, companyId);
    const { rows } = await client.query<PaymentBlock>(
      `INSERT INTO company_invoice_payment_block (company_id, show_on_invoices, ${paymentBlockFields.join(', ')})
       VALUES ($1, $2, ${texts.map((_, index) => `$${index + 3}`).join(', ')})
       ON CONFLICT (company_id) DO UPDATE SET updated_at = now(), show_on_invoices = excluded.show_on_invoices,
         ${paymentBlockFields.map((name) => `${name} = excluded.${name}`).join(', ')}
       RETURNING *`,
      [companyId, fields.show_on_invoices === true, ...texts],
    );
    const block = rows[0]!;
    const changes = paymentBlockFields
      .map((name) => [name, { from: before?.[name] ?? null, to: block[name] }] as const)
      .filter(([, { from, to }]) => from !== to);
    if (changes.length > 0) {
      const details = Object.fromEntries(changes);
      auditChange(client, companyId, actor, 'company', companyId, 'payment_details_changed', null, details);
    }
    return block;
  });
}
