// `npm run add-transaction-fields`
import { addColumns } from './add-columns.ts';

// Hands columns and indexes of the transactions table to addColumns, which adds the columns first,
// so that each index finds its own. Rows that exist get the defaults.
await addColumns({
  table: 'transactions',
  begin: 'Adding missing transaction fields...',
  done: 'All transaction fields added successfully!',
  failure: 'Error adding transaction fields',
  columns: {
    transaction_type: "VARCHAR(100) DEFAULT 'General Journal'",
    reconciled: 'BOOLEAN DEFAULT FALSE',
    total_amount: 'DECIMAL(15,2) DEFAULT 0.00',
  },
  indexes: {
    transaction_type: 'idx_transactions_type ON transactions (transaction_type)',
    reconciled: 'idx_transactions_reconciled ON transactions (reconciled)',
  },
});
