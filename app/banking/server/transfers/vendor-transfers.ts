// Transfers that pay vendors: each pays its bills as the payment form would.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, formatMoney, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import {
  type Allocation,
  holdBills,
  isForeign,
  readAllocations,
} from '../../../purchases/server/payments/allocations.ts';
import { readPaymentHeader } from '../../../purchases/server/payments/bill-payments.ts';
import { recordBillPayment } from '../../../purchases/server/payments/payment-form.ts';
import { takeEntryBack } from './book-transfer.ts';
import type { PlannedTransfer, TransferOwner } from './transfer-owners.ts';
import { findSource } from './transfer-source.ts';
import { readVendorBankInfo } from './vendor-bank-info.ts';

/**
 * The allocations are kept in cents here and turned into decimals wherever they go to the database
 * or the payment form.
 */
interface VendorTransfer extends PlannedTransfer {
  vendorId: number;
  allocations: Allocation[];
}

export const vendorTransfers: TransferOwner<VendorTransfer> = {
  type: null,
  plan: planTransfer,
  // Goes through recordBillPayment just as book does, so the trial meets the same checks as the
  // later booking. The bank's reference isn't known yet.
  tryOut: (client, author, { payment, allocations }) =>
    recordBillPayment(client, author, { ...payment, allocations: allocations.map(amountOf) }),
  async hold(client, author, { vendorId, allocations, isDespiteOthers }) {
    const ids = allocations.map((each) => each.bill_id);
    // The bills are held before other transfers are looked for. The other way round, two forms for
    // one bill could both find nothing and both be sent.
    const bills = await holdBills(client, author.companyId, ids);
    if ([...bills.values()].some(isForeign)) throw badRequest('Transfers pay bills in US dollars only');
    if (!isDespiteOthers) await refuseOthers(client, author.companyId, vendorId, ids);
  },
  async noteStored(client, id, { allocations }) {
    // unnest walks both arrays side by side, so they must have the same order: the first bill goes
    // with the first amount. These rows are what book and refuseOthers read later.
    await client.query(
      `INSERT INTO bank_transfer_bills (transfer_id, bill_id, amount)
       SELECT $1, * FROM unnest($2::integer[], $3::numeric[])`,
      [id, allocations.map((each) => each.bill_id), allocations.map((each) => centsToDecimal(each.cents))],
    );
  },
  async book(client, author, { id, payment, teller_transfer_id: reference_number }, isRefused) {
    // What the bills don't take waits as the vendor's.
    const { rows: allocations } = await client.query(
      'SELECT bill_id, amount FROM bank_transfer_bills WHERE transfer_id = $1 AND NOT $2 ORDER BY id',
      [id, isRefused],
    );
    // The bank's transfer id replaces the null that planTransfer stored as reference_number, so it
    // has to come after the spread.
    return recordBillPayment(client, author, { ...payment, reference_number, allocations });
  },
  takeBack: takeEntryBack,
};

async function planTransfer({ companyId }: Author, body: unknown): Promise<VendorTransfer> {
  const fields = fieldsOf(body);
  const vendorId = readId(fields.vendor_id);
  if (vendorId === null) throw badRequest('Please choose a vendor');
  const info = await readVendorBankInfo(companyId, vendorId);
  if (!info.has_bank_info) throw badRequest('No Zelle details on file for this vendor');
  const source = await findSource(companyId, { id: readId(fields.source_id) });
  if (Array.isArray(fields.credit_applications) && fields.credit_applications.length > 0)
    throw badRequest('Apply the credits first, then send what is left');
  const allocations = readAllocations(fields.allocations);
  // An amount that can't be read counts as 0 and gets the same refusal as zero or a negative one.
  const cents = toCents(fields.amount as string) ?? 0;
  if (cents <= 0) throw badRequest('Please enter the amount that is paid');
  const header = readPaymentHeader(body);
  return {
    vendorId,
    allocations,
    pays: { vendor_id: vendorId, bill_id: allocations[0]?.bill_id ?? null },
    recipient: {
      name: info.zelle_recipient_name,
      type: info.zelle_recipient_type,
      email: info.zelle_email || null,
      phone: info.zelle_phone || null,
    },
    tellerAccountId: source.teller_account_id,
    cents,
    payment: {
      ...header,
      payment_account_id: source.linked_account_id,
      payment_method: 'Zelle',
      reference_number: null,
      vendor_id: vendorId,
      amount: centsToDecimal(cents),
    },
    isDespiteOthers: fields.despite_open_transfers === true,
  };
}

const amountOf = ({ bill_id, cents }: Allocation) => ({ bill_id, amount: centsToDecimal(cents) });

/** Whoever can't see whether a transfer arrived is about to pay twice. */
async function refuseOthers(
  client: Transaction,
  companyId: number,
  vendorId: number,
  billIds: number[],
): Promise<void> {
  // Whatever isn't completed, failed or returned counts as open, 'unclear' included. With bills, a
  // transfer is in the way if it shares at least one: an open one for bill A doesn't stop bill B.
  // Without bills, any open transfer to the vendor does. The newest is named in the refusal.
  const { rows } = await client.query<{ amount: string; status: string }>(
    `SELECT amount, status FROM bank_transfers transfer
     WHERE company_id = $1 AND vendor_id = $2 AND status NOT IN ('completed', 'failed', 'returned')
       AND (cardinality($3::integer[]) = 0
         OR EXISTS (SELECT FROM bank_transfer_bills WHERE transfer_id = transfer.id AND bill_id = ANY ($3)))
     ORDER BY id DESC LIMIT 1`,
    [companyId, vendorId, billIds],
  );
  if (rows[0]) throw openTransferRefusal(rows[0]);
}

/** Another transfer for the same may still arrive, or have arrived. Whoever sends it again with `openTransfer` knows of it. */
export function openTransferRefusal({ amount, status }: { amount: string; status: string }): Refusal {
  const sum = formatMoney(toCents(amount)!);
  const sentence =
    status === 'unclear'
      ? `Nobody knows whether an earlier transfer of ${sum} for this was sent. Look at your bank account first.`
      : `A transfer of ${sum} for this is under way already.`;
  // The flag lets the form tell this refusal from others and ask the user. Sent again with
  // despite_open_transfers, it gets past refuseOthers.
  return new Refusal(409, sentence, { openTransfer: true });
}
