// What a statement may show that the books don't have yet.

export interface AdjustmentKind {
  label: string;
  /** The account that usually takes the other side, by a part of its name. */
  accountName: string;
  description: string;
  entryType: string;
  /** Money into a bank account, or less owed on a card. */
  isMoneyIn: boolean;
}

export const adjustmentTypes = {
  fee: {
    label: 'Service charge',
    accountName: 'Bank Charges',
    description: 'Bank service charge',
    entryType: 'Bank Charge',
    isMoneyIn: false,
  },
  interest_expense: {
    label: 'Interest paid',
    accountName: 'Interest Expense',
    description: 'Interest payment',
    entryType: 'Interest Charge',
    isMoneyIn: false,
  },
  interest_income: {
    label: 'Interest earned',
    accountName: 'Interest Income',
    description: 'Interest earned',
    entryType: 'Interest Deposit',
    isMoneyIn: true,
  },
} as const satisfies Record<string, AdjustmentKind>;

export type AdjustmentType = keyof typeof adjustmentTypes;
