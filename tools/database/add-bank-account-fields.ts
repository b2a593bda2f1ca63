// `npm run add-bank-account-fields`
import { addColumns } from './add-columns.ts';

// Gives an existing accounts table its bank columns by handing their SQL types to addColumns,
// which skips those already there. The index is partial: it holds only rows whose is_bank_account
// is true.
await addColumns({
  table: 'accounts',
  begin: 'Adding bank account fields to accounts table...',
  done: 'All bank account fields added successfully!',
  failure: 'Error adding bank account fields',
  columns: {
    is_bank_account: 'BOOLEAN DEFAULT FALSE',
    account_subtype: 'VARCHAR(50)',
    bank_name: 'VARCHAR(255)',
    bank_account_number: 'VARCHAR(100)',
    last_reconciled_date: 'DATE',
    reconciled_balance: 'DECIMAL(15,2) DEFAULT 0.00',
    display_order: 'INTEGER DEFAULT 0',
  },
  indexes: { is_bank_account: 'idx_accounts_bank ON accounts (is_bank_account) WHERE is_bank_account' },
});
