/*
 * Builds, but doesn't throw, the refusal for moving clients' money through an ordinary entry,
 * naming the account.
 */
import { badRequest, type Refusal } from '../../../frame/server/refusal.ts';

export const trustRefusal = (accountName: string): Refusal =>
  badRequest(
    `"${accountName}" holds clients' money. It is moved on the Trust Account tab of Law Firm or the Escrow & Deposits tab of Real Estate alone, where each client's ledger follows.`,
  );
