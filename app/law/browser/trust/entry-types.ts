/*
 * Gives each trust entry type the label shown in ledgers and reports; the Record type makes the
 * compiler demand one for every type.
 */
import type { TrustEntryType } from '../../common/trust.ts';

export const entryTypeLabels: Record<TrustEntryType, string> = {
  deposit: 'Deposit',
  transfer_in: 'Transfer in',
  adjustment: 'Adjustment',
  disbursement: 'Disbursement',
  refund_to_client: 'Refund to client',
  transfer_to_operating: 'Transfer to operating',
  transfer_out: 'Transfer out',
};
