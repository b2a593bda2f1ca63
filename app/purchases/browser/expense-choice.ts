// Which accounts the lines of bills and orders offer.
import type { Account } from '../../frame/browser/lists.ts';

export const isExpense = ({ account_type: type, is_active: isActive }: Account): boolean =>
  isActive !== false && /expense|cost of goods|cogs/i.test(type);
