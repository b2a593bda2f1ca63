// The accounts that money can be put into, or paid back from.
import type { Account } from '../../frame/browser/lists.ts';

/** Banks, cash boxes and the account where payments wait until they are taken to the bank. Never what holds clients' money. */
export function takesMoney(account: Account): boolean {
  const { account_type: type, is_bank_account: isBank, is_active: isActive } = account;
  if (account.is_trust_account) return false;
  return isActive !== false && (type === 'Bank' || isBank === true || /current asset/i.test(type));
}

/** Where checks and cash wait until they are taken to the bank. */
export function isUndepositedFunds({ system_account_type: tag, account_name: name }: Account): boolean {
  return tag === 'undeposited_funds' || name.trim().toLowerCase() === 'undeposited funds';
}
