// `npm run add-transaction-id-column`: lets receipts of goods name their journal entry.
import { loadOperatorSettings, withOperatorConnection } from './operator-connection.ts';

/**
 * Gives inventory_receipts a transaction_id column and a foreign key to transactions, over one
 * operator connection. Column and key are looked up in the catalog separately, and each is added
 * only if its query finds no row, so another run changes nothing. An error is printed and sets
 * exit code 1.
 */
const hasColumn = `
  SELECT FROM information_schema.columns
  WHERE table_schema = 'public' AND table_name = 'inventory_receipts' AND column_name = 'transaction_id'`;
/** Under any name: the server gives it another one. */
const hasKey = `
  SELECT FROM pg_constraint
  WHERE contype = 'f' AND conrelid = 'public.inventory_receipts'::regclass AND conkey = ARRAY[(
    SELECT attnum FROM pg_attribute WHERE attrelid = conrelid AND attname = 'transaction_id'
  )]`;

try {
  // Has to come first: the connection and its password are read from the environment that this
  // fills.
  loadOperatorSettings();
  await withOperatorConnection(process.env.DB_PASSWORD, async (client) => {
    console.log('🔄 Checking if transaction_id column exists...');
    const isThere = (await client.query(hasColumn)).rowCount !== 0;
    if (isThere) console.log('ℹ️  transaction_id column already exists');
    else {
      console.log('➕ Adding transaction_id column...');
      await client.query('ALTER TABLE inventory_receipts ADD COLUMN transaction_id INTEGER');
      console.log('✅ Column added successfully');
    }
    // An earlier run may have been ended between the two.
    if ((await client.query(hasKey)).rowCount !== 0) return;
    console.log('🔗 Adding foreign key constraint...');
    // DEFERRABLE lets a transaction put the check off until its commit; unless it asks for that,
    // the key is checked after each statement. Rows without an entry hold null, which a foreign
    // key lets pass.
    await client.query(
      `ALTER TABLE inventory_receipts ADD CONSTRAINT fk_inventory_receipts_transaction
       FOREIGN KEY (transaction_id) REFERENCES transactions (id) DEFERRABLE`,
    );
    console.log('✅ Foreign key constraint added successfully');
    console.log('✅ Migration completed!');
  });
  // Also reached when the key was there already, as the return above only leaves the callback.
  console.log('✅ All done!');
} catch (error) {
  console.error('❌ Error during migration:', (error as Error).message);
  console.error('❌ Migration failed:', error);
  process.exitCode = 1;
}
