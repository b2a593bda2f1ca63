// Fixed lists that the page publishes under these names.
import { accountTypes, accountTypesByClass } from '../common/account-types.ts';

/**
 * Taken apart by class so that the debit and credit lists below follow the shared account types
 * instead of repeating them.
 */
const { assets, liabilities, equity, income, expenses } = accountTypesByClass;

/**
 * Invoices and bills share this one object, so a status added or changed here applies to both.
 */
const documentStatus = {
  DRAFT: 'draft',
  UNPAID: 'unpaid',
  PARTIAL: 'partial',
  PAID: 'paid',
  OVERDUE: 'overdue',
  VOID: 'void',
} as const;

/**
 * Debits raise assets and expenses, credits raise liabilities, equity and income; the five classes
 * are split between the two lists without overlap. `as const` narrows the types only and freezes
 * nothing at run time.
 */
export const constants = {
  ACCOUNT_TYPES: accountTypes,
  DEBIT_INCREASE_TYPES: [...assets, ...expenses],
  CREDIT_INCREASE_TYPES: [...liabilities, ...equity, ...income],
  INVOICE_STATUS: documentStatus,
  BILL_STATUS: documentStatus,
  TRANSACTION_TYPES: {
    JOURNAL: 'journal',
    PAYMENT: 'payment',
    DEPOSIT: 'deposit',
    ADJUSTMENT: 'adjustment',
    TRANSFER: 'transfer',
  },
  INVENTORY_ADJUSTMENT_TYPES: {
    INCREASE: 'increase',
    DECREASE: 'decrease',
    COUNT: 'count',
    DAMAGE: 'damage',
    THEFT: 'theft',
    OTHER: 'other',
  },
  ADJUSTMENT_STATUS: { DRAFT: 'draft', POSTED: 'posted' },
  USER_ROLES: {
    ADMIN: 'Admin',
    MANAGER: 'Manager',
    ACCOUNTANT: 'Accountant',
    BOOKKEEPER: 'Bookkeeper',
    VIEWER: 'Viewer',
  },
  NOTIFICATION_TYPES: { SUCCESS: 'success', ERROR: 'error', WARNING: 'warning', INFO: 'info' },
  ACCOUNTING_METHODS: { ACCRUAL: 'accrual', CASH: 'cash' },
} as const;
