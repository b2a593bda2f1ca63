// Where a vendor's money goes, as far as people need to see it.
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import type { VendorBankInfo } from '../../common/bank-transfers.ts';

interface Row {
  zelle_recipient_name: string | null;
  zelle_recipient_type: string | null;
  zelle_email: string | null;
  zelle_phone: string | null;
}

export async function readVendorBankInfo(companyId: number, vendorId: number): Promise<VendorBankInfo> {
  const { rows } = await query<Row>(
    `SELECT zelle_recipient_name, zelle_recipient_type, zelle_email, zelle_phone FROM vendors
     WHERE id = $1 AND company_id = $2`,
    [vendorId, companyId],
  );
  if (!rows[0]) throw notFound('Vendor not found');
  // From here on, missing details are empty texts. planTransfer turns them back into null for the
  // recipient.
  const [email, phone] = [rows[0].zelle_email ?? '', rows[0].zelle_phone ?? ''];
  return {
    has_bank_info: Boolean(email || phone),
    zelle_recipient_name: rows[0].zelle_recipient_name ?? '',
    zelle_recipient_type: rows[0].zelle_recipient_type || 'business',
    zelle_email: email,
    zelle_phone: phone,
    zelle_email_masked: maskEmail(email),
    zelle_phone_masked: phone && `***-***-${phone.replace(/\D/g, '').slice(-4)}`,
  };
}

function maskEmail(email: string): string {
  const at = email.lastIndexOf('@');
  // Covers no @ at all (-1) as well as names of up to one letter. For 'ada' before the @, the
  // position is 3, which gives 'ad***' and then the rest from the @ on.
  return at < 2 ? email : `${email.slice(0, 2)}***${email.slice(at)}`;
}
