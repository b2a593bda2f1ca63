// Links to banks, the lines that come from there and wait for review, and the rules that sort them. All rows belong to a
// company.
import type { SchemaSection } from '../../frame/server/schema.ts';

/**
 * Order matters: a table must exist before another references it, so batches and rules precede the
 * waiting lines that point to both. Each statement tolerates being run again, but CREATE TABLE IF
 * NOT EXISTS leaves an existing table as it is. A column added only inside it never reaches older
 * databases; it needs its own ALTER TABLE, as withdrawn_at has. The unique index
 * pending_transactions_by_source treats NULLs as distinct, so it stops a feed's line from being
 * stored twice, but two file lines with an empty source_bank_account_id never collide, even with
 * equal source_line_id.
 */
export const schema: SchemaSection[] = [
  {
    // Every import that writes to the books is a batch, and can be taken back as a whole.
    name: 'import batches',
    run: `
      CREATE TABLE IF NOT EXISTS qb_import_batches (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        batch_name TEXT,
        platform TEXT,
        import_phase INTEGER, -- of a migration; empty for a bank statement
        import_date TIMESTAMPTZ NOT NULL DEFAULT now(),
        imported_by INTEGER REFERENCES users ON DELETE SET NULL,
        accounts_count INTEGER,
        customers_count INTEGER,
        vendors_count INTEGER,
        transactions_count INTEGER,
        records_imported INTEGER,
        status TEXT NOT NULL DEFAULT 'completed', -- or 'processing', 'failed', 'rolled_back'
        notes TEXT,
        migration_date DATE,
        bank_account_id INTEGER REFERENCES accounts ON DELETE SET NULL -- whose statement it was
      );
      CREATE INDEX IF NOT EXISTS qb_import_batches_by_date ON qb_import_batches (company_id, import_date);
      CREATE INDEX IF NOT EXISTS qb_import_batches_by_user ON qb_import_batches (imported_by)
        WHERE imported_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS qb_import_batches_by_account ON qb_import_batches (bank_account_id)
        WHERE bank_account_id IS NOT NULL;

      ALTER TABLE transactions
        ADD COLUMN IF NOT EXISTS import_batch_id INTEGER REFERENCES qb_import_batches ON DELETE SET NULL;
      CREATE INDEX IF NOT EXISTS transactions_by_import ON transactions (import_batch_id)
        WHERE import_batch_id IS NOT NULL;`,
    tables: {
      qb_import_batches: { calledAs: ['import batch'] },
    },
  },
  {
    name: 'matching rules',
    run: `
      CREATE TABLE IF NOT EXISTS transaction_matching_rules (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        name TEXT NOT NULL,
        conditions JSONB NOT NULL DEFAULT '{}',
        actions JSONB NOT NULL DEFAULT '{}',
        account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        memo_template TEXT,
        auto_confirm BOOLEAN NOT NULL DEFAULT FALSE,
        priority INTEGER NOT NULL DEFAULT 0, -- higher ones come first
        is_active BOOLEAN NOT NULL DEFAULT TRUE,
        rule_group TEXT,
        stop_on_match BOOLEAN NOT NULL DEFAULT TRUE,
        bank_account_filter_id INTEGER REFERENCES accounts ON DELETE CASCADE, -- without it the rule would hold everywhere
        match_count INTEGER NOT NULL DEFAULT 0,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_priority
        ON transaction_matching_rules (company_id, priority DESC, id);
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_account ON transaction_matching_rules (account_id)
        WHERE account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_customer ON transaction_matching_rules (customer_id)
        WHERE customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_vendor ON transaction_matching_rules (vendor_id)
        WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_bank_account
        ON transaction_matching_rules (bank_account_filter_id) WHERE bank_account_filter_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS transaction_matching_rules_by_creator ON transaction_matching_rules (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS suggested_matching_rules (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        pattern_value TEXT NOT NULL,
        suggested_account_id INTEGER REFERENCES accounts ON DELETE CASCADE,
        suggested_vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        suggested_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        confidence DECIMAL(5,4) NOT NULL DEFAULT 0, -- 0 to 1
        occurrence_count INTEGER NOT NULL DEFAULT 0,
        status TEXT NOT NULL DEFAULT 'pending', -- then 'approved' or 'dismissed'
        approved_rule_id INTEGER REFERENCES transaction_matching_rules ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, pattern_value)
      );
      CREATE INDEX IF NOT EXISTS suggested_matching_rules_by_account ON suggested_matching_rules (suggested_account_id)
        WHERE suggested_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS suggested_matching_rules_by_vendor ON suggested_matching_rules (suggested_vendor_id)
        WHERE suggested_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS suggested_matching_rules_by_customer ON suggested_matching_rules (suggested_customer_id)
        WHERE suggested_customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS suggested_matching_rules_by_rule ON suggested_matching_rules (approved_rule_id)
        WHERE approved_rule_id IS NOT NULL;`,
  },
  {
    name: 'bank lines that wait for review',
    run: `
      CREATE TABLE IF NOT EXISTS pending_transactions (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,

        -- As the bank has it. Written by staging alone.
        source_type TEXT NOT NULL,
        source_date DATE NOT NULL,
        source_description TEXT NOT NULL,
        source_memo TEXT,
        source_amount DECIMAL(15,2) NOT NULL, -- above 0 for money in
        source_reference TEXT, -- a check's number
        source_balance DECIMAL(15,2),
        source_raw_data JSONB,
        source_line_id TEXT, -- by which the bank or the file knows the line
        source_bank_account_id TEXT, -- by which the provider of a feed knows the account; empty for files
        source_bank_account_name TEXT,
        bank_account_id INTEGER REFERENCES accounts ON DELETE SET NULL, -- the ledger account whose line it is
        import_batch_id INTEGER REFERENCES payment_import_batches ON DELETE SET NULL,
        file_batch_id INTEGER REFERENCES qb_import_batches ON DELETE SET NULL, -- the statement that brought it
        duplicate_of_line_id INTEGER REFERENCES pending_transactions ON DELETE SET NULL, -- from another source

        -- What is made of it.
        status TEXT NOT NULL DEFAULT 'pending',
        match_stage TEXT NOT NULL DEFAULT 'needs_review',
        match_type TEXT,
        match_confidence DECIMAL(5,4), -- 0 to 1, as all others
        match_details JSONB,
        suggestions JSONB,
        matched_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        matched_rule_id INTEGER REFERENCES transaction_matching_rules ON DELETE SET NULL,
        rule_match_confidence DECIMAL(5,4),
        is_duplicate BOOLEAN NOT NULL DEFAULT FALSE,
        duplicate_of_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        duplicate_confidence DECIMAL(5,4),
        matched_existing_transaction JSONB, -- the entry that seems to be this line already
        rejected_transaction_ids INTEGER[] NOT NULL DEFAULT '{}', -- entries of which the user said that they aren't

        assigned_account_id INTEGER REFERENCES accounts ON DELETE SET NULL,
        assigned_vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        assigned_customer_id INTEGER REFERENCES customers ON DELETE SET NULL,
        assigned_memo TEXT,
        assigned_split_allocations JSONB,
        is_assigned_by_hand BOOLEAN NOT NULL DEFAULT FALSE, -- no run and no correction of the bank's changes it then
        linked_invoice_id INTEGER REFERENCES invoices ON DELETE SET NULL, -- the first of its allocations
        linked_bill_id INTEGER REFERENCES bills ON DELETE SET NULL,
        link_type TEXT,

        confirmed_at TIMESTAMPTZ,
        confirmed_by INTEGER REFERENCES users ON DELETE SET NULL,
        imported_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      ALTER TABLE pending_transactions
        ADD COLUMN IF NOT EXISTS withdrawn_at TIMESTAMPTZ; -- the bank took it back after somebody had worked on it
      CREATE UNIQUE INDEX IF NOT EXISTS pending_transactions_by_source
        ON pending_transactions (company_id, source_bank_account_id, source_line_id);
      CREATE INDEX IF NOT EXISTS pending_transactions_by_account ON pending_transactions (bank_account_id, source_date)
        WHERE bank_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_waiting ON pending_transactions (company_id, source_date)
        WHERE status = 'pending';
      CREATE INDEX IF NOT EXISTS pending_transactions_accepted ON pending_transactions (company_id, source_date)
        WHERE status = 'imported';
      CREATE INDEX IF NOT EXISTS pending_transactions_by_payment_batch ON pending_transactions (import_batch_id)
        WHERE import_batch_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_file_batch ON pending_transactions (file_batch_id)
        WHERE file_batch_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_first_line ON pending_transactions (duplicate_of_line_id)
        WHERE duplicate_of_line_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_match ON pending_transactions (matched_transaction_id)
        WHERE matched_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_rule ON pending_transactions (matched_rule_id)
        WHERE matched_rule_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_duplicate ON pending_transactions (duplicate_of_transaction_id)
        WHERE duplicate_of_transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_assigned_account ON pending_transactions (assigned_account_id)
        WHERE assigned_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_vendor ON pending_transactions (assigned_vendor_id)
        WHERE assigned_vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_customer ON pending_transactions (assigned_customer_id)
        WHERE assigned_customer_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_invoice ON pending_transactions (linked_invoice_id)
        WHERE linked_invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_bill ON pending_transactions (linked_bill_id)
        WHERE linked_bill_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_user ON pending_transactions (confirmed_by)
        WHERE confirmed_by IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transactions_by_entry ON pending_transactions (imported_transaction_id)
        WHERE imported_transaction_id IS NOT NULL;

      -- Which documents a line pays.
      CREATE TABLE IF NOT EXISTS pending_transaction_allocations (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        pending_transaction_id INTEGER NOT NULL REFERENCES pending_transactions ON DELETE CASCADE,
        invoice_id INTEGER REFERENCES invoices ON DELETE CASCADE,
        bill_id INTEGER REFERENCES bills ON DELETE CASCADE,
        amount DECIMAL(15,2) NOT NULL
      );
      CREATE INDEX IF NOT EXISTS pending_transaction_allocations_by_company ON pending_transaction_allocations (company_id);
      CREATE INDEX IF NOT EXISTS pending_transaction_allocations_by_line
        ON pending_transaction_allocations (pending_transaction_id);
      CREATE INDEX IF NOT EXISTS pending_transaction_allocations_by_invoice ON pending_transaction_allocations (invoice_id)
        WHERE invoice_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS pending_transaction_allocations_by_bill ON pending_transaction_allocations (bill_id)
        WHERE bill_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS rule_execution_log (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        rule_id INTEGER NOT NULL REFERENCES transaction_matching_rules ON DELETE CASCADE,
        pending_transaction_id INTEGER REFERENCES pending_transactions ON DELETE SET NULL,
        result TEXT NOT NULL, -- 'matched'
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS rule_execution_log_by_company ON rule_execution_log (company_id);
      CREATE INDEX IF NOT EXISTS rule_execution_log_by_rule ON rule_execution_log (rule_id, created_at);
      CREATE INDEX IF NOT EXISTS rule_execution_log_by_line ON rule_execution_log (pending_transaction_id)
        WHERE pending_transaction_id IS NOT NULL;`,
    tables: { pending_transactions: { ids: { source_raw_data: null } } },
  },
  {
    name: 'statements that are read and not imported yet',
    run: `
      CREATE TABLE IF NOT EXISTS bank_import_sessions (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        owner TEXT NOT NULL,
        content JSONB NOT NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (company_id, owner)
      );`,
    tables: { bank_import_sessions: 'installation' },
  },
  {
    // The provider of these links is gone; what companies still have of them goes on. The cloud service holds the links
    // for the whole installation.
    name: 'older bank links',
    run: `
      CREATE TABLE IF NOT EXISTS bank_sync_connections (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        remote_connection_id INTEGER NOT NULL, -- at the cloud service
        institution_name TEXT NOT NULL DEFAULT 'Unknown Bank',
        connection_label TEXT,
        status TEXT NOT NULL DEFAULT 'active', -- 'disconnected' until its sync is reset
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, remote_connection_id)
      );

      CREATE TABLE IF NOT EXISTS bank_sync_accounts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        connection_id INTEGER NOT NULL REFERENCES bank_sync_connections ON DELETE CASCADE,
        teller_account_id TEXT NOT NULL, -- the provider's
        account_name TEXT,
        account_type TEXT,
        account_subtype TEXT,
        last_four TEXT,
        linked_account_id INTEGER REFERENCES accounts ON DELETE SET NULL, -- the ledger account that gets its lines
        last_synced_at TIMESTAMPTZ,
        last_sync_cursor TEXT, -- all that lies before it is staged
        sync_from_date DATE,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, teller_account_id)
      );
      CREATE INDEX IF NOT EXISTS bank_sync_accounts_by_connection ON bank_sync_accounts (connection_id);
      CREATE INDEX IF NOT EXISTS bank_sync_accounts_by_account ON bank_sync_accounts (linked_account_id)
        WHERE linked_account_id IS NOT NULL;

      -- The page stages the lines of a run and may be closed before: the run's cursor counts once they are all staged.
      CREATE TABLE IF NOT EXISTS bank_sync_history (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        account_id INTEGER REFERENCES bank_sync_accounts ON DELETE CASCADE,
        cursor TEXT,
        line_ids TEXT[] NOT NULL DEFAULT '{}',
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        staged_at TIMESTAMPTZ
      );
      CREATE INDEX IF NOT EXISTS bank_sync_history_by_company ON bank_sync_history (company_id);
      CREATE INDEX IF NOT EXISTS bank_sync_history_by_account ON bank_sync_history (account_id)
        WHERE account_id IS NOT NULL;`,
    tables: {
      bank_sync_connections: { ids: { remote_connection_id: null }, reaches: ['remote_connection_id'] },
      bank_sync_accounts: { reaches: ['teller_account_id'] },
    },
  },
  {
    name: 'bank feeds',
    run: `
      CREATE TABLE IF NOT EXISTS plaid_accounts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        remote_connection_id TEXT,
        plaid_account_id TEXT NOT NULL,
        institution_name TEXT,
        display_name TEXT,
        last_four TEXT,
        account_type TEXT,
        account_subtype TEXT,
        currency TEXT,
        country_code TEXT,
        status TEXT NOT NULL DEFAULT 'active', -- anything else: the bank wants the user to sign in again
        disconnect_reason TEXT,
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        linked_account_id INTEGER REFERENCES accounts ON DELETE SET NULL, -- the ledger account that gets its lines
        current_balance DECIMAL(15,2),
        available_balance DECIMAL(15,2),
        balance_refreshed_at TIMESTAMPTZ,
        last_transaction_refresh_at TIMESTAMPTZ,
        last_synced_at TIMESTAMPTZ,
        sync_cursor TEXT, -- all that lies before it is staged
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (company_id, plaid_account_id)
      );
      CREATE INDEX IF NOT EXISTS plaid_accounts_by_connection ON plaid_accounts (remote_connection_id);
      CREATE INDEX IF NOT EXISTS plaid_accounts_by_account ON plaid_accounts (linked_account_id)
        WHERE linked_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS plaid_accounts_by_creator ON plaid_accounts (created_by) WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS stripe_fc_accounts (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        stripe_account_id TEXT NOT NULL,
        stripe_session_id TEXT, -- empty for accounts that clients linked by invitation
        stripe_customer_id TEXT,
        institution_name TEXT,
        display_name TEXT,
        last_four TEXT,
        category TEXT,
        subcategory TEXT,
        account_type TEXT,
        account_subtype TEXT,
        linked_account_id INTEGER REFERENCES accounts ON DELETE SET NULL, -- the ledger account that gets its lines
        current_balance DECIMAL(15,2),
        available_balance DECIMAL(15,2),
        balance_currency TEXT,
        balance_refreshed_at TIMESTAMPTZ,
        last_transaction_refresh_at TIMESTAMPTZ,
        last_synced_at TIMESTAMPTZ,
        last_refresh_id TEXT, -- all that this refresh and those before it brought is staged
        status TEXT NOT NULL DEFAULT 'active', -- 'inactive' once the bank has ended the link
        created_by INTEGER REFERENCES users ON DELETE SET NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        linked_at TIMESTAMPTZ,
        connection_label TEXT,
        UNIQUE (company_id, stripe_account_id)
      );
      CREATE INDEX IF NOT EXISTS stripe_fc_accounts_by_account ON stripe_fc_accounts (linked_account_id)
        WHERE linked_account_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS stripe_fc_accounts_by_creator ON stripe_fc_accounts (created_by)
        WHERE created_by IS NOT NULL;

      CREATE TABLE IF NOT EXISTS stripe_fc_refresh_history (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        account_id INTEGER NOT NULL REFERENCES stripe_fc_accounts ON DELETE CASCADE,
        refresh_type TEXT NOT NULL, -- 'balance' or 'transactions'
        refreshed_by INTEGER REFERENCES users ON DELETE SET NULL,
        status TEXT NOT NULL DEFAULT 'success',
        created_at TIMESTAMPTZ NOT NULL DEFAULT now()
      );
      CREATE INDEX IF NOT EXISTS stripe_fc_refresh_history_by_company ON stripe_fc_refresh_history (company_id);
      CREATE INDEX IF NOT EXISTS stripe_fc_refresh_history_by_account ON stripe_fc_refresh_history (account_id);
      CREATE INDEX IF NOT EXISTS stripe_fc_refresh_history_by_user ON stripe_fc_refresh_history (refreshed_by)
        WHERE refreshed_by IS NOT NULL;

      -- Whose window began to link a bank: nobody else may end with its accounts.
      CREATE TABLE IF NOT EXISTS bank_link_sessions (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        session_id TEXT NOT NULL,
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        PRIMARY KEY (company_id, session_id)
      );

      -- What users were promised and a provider hasn't confirmed yet. A job asks again; the link itself is gone here.
      CREATE TABLE IF NOT EXISTS bank_link_revocations (
        id SERIAL PRIMARY KEY,
        provider TEXT NOT NULL, -- 'plaid' or 'stripe'
        remote_id TEXT NOT NULL, -- Plaid's connection or Stripe's account
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        UNIQUE (provider, remote_id)
      );`,
    tables: {
      plaid_accounts: { reaches: ['remote_connection_id', 'plaid_account_id'] },
      stripe_fc_accounts: { reaches: ['stripe_account_id'] },
      bank_link_sessions: 'installation',
      bank_link_revocations: 'installation',
    },
  },
  {
    // The bytes of receipts lie apart, so that lists don't read them.
    name: 'files of receipts',
    run: `
      ALTER TABLE receipts
        DROP COLUMN IF EXISTS file_data,
        ADD COLUMN IF NOT EXISTS extraction JSONB; -- all that was read from the document
      CREATE TABLE IF NOT EXISTS receipt_files (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        receipt_id INTEGER NOT NULL UNIQUE REFERENCES receipts ON DELETE CASCADE,
        file_data BYTEA NOT NULL
      );
      CREATE INDEX IF NOT EXISTS receipt_files_by_company ON receipt_files (company_id);`,
    tables: { receipts: { calledAs: ['filed receipt'] } },
  },
  {
    name: 'transfers to vendors',
    run: `
      CREATE TABLE IF NOT EXISTS bank_transfers (
        id SERIAL PRIMARY KEY,
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        vendor_id INTEGER REFERENCES vendors ON DELETE SET NULL,
        bill_id INTEGER REFERENCES bills ON DELETE SET NULL, -- the first of those that it pays
        amount DECIMAL(15,2) NOT NULL,
        payment JSONB NOT NULL, -- the payment form's header, for the entry
        teller_account_id TEXT NOT NULL,
        teller_transfer_id TEXT,
        status TEXT NOT NULL, -- the provider's; 'unclear' as long as nobody knows whether it was sent
        status_detail TEXT,
        failure_reason TEXT,
        request_key TEXT NOT NULL,
        content_digest TEXT NOT NULL,
        is_booked BOOLEAN NOT NULL DEFAULT FALSE, -- once, even if somebody deletes the entry later
        transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL,
        reversal_transaction_id INTEGER REFERENCES transactions ON DELETE SET NULL, -- took it back after it had failed
        created_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        updated_at TIMESTAMPTZ NOT NULL DEFAULT now(),
        completed_at TIMESTAMPTZ,
        failed_at TIMESTAMPTZ,
        UNIQUE (company_id, request_key)
      );
      ALTER TABLE bank_transfers
        ADD COLUMN IF NOT EXISTS owner_type TEXT, -- what it pays; empty for those to vendors
        ADD COLUMN IF NOT EXISTS owner_id INTEGER;
      CREATE INDEX IF NOT EXISTS bank_transfers_by_owner ON bank_transfers (owner_type, owner_id) WHERE owner_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bank_transfers_by_date ON bank_transfers (company_id, created_at);
      CREATE INDEX IF NOT EXISTS bank_transfers_by_vendor ON bank_transfers (vendor_id) WHERE vendor_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bank_transfers_by_bill ON bank_transfers (bill_id) WHERE bill_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bank_transfers_by_entry ON bank_transfers (transaction_id) WHERE transaction_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS bank_transfers_by_reversal ON bank_transfers (reversal_transaction_id)
        WHERE reversal_transaction_id IS NOT NULL;

      CREATE TABLE IF NOT EXISTS bank_transfer_bills (
        id SERIAL PRIMARY KEY,
        transfer_id INTEGER NOT NULL REFERENCES bank_transfers ON DELETE CASCADE,
        bill_id INTEGER REFERENCES bills ON DELETE SET NULL,
        amount DECIMAL(15,2) NOT NULL
      );
      CREATE INDEX IF NOT EXISTS bank_transfer_bills_by_transfer ON bank_transfer_bills (transfer_id);
      CREATE INDEX IF NOT EXISTS bank_transfer_bills_by_bill ON bank_transfer_bills (bill_id) WHERE bill_id IS NOT NULL;`,
    // A copy of the books asks nobody what became of them.
    tables: { bank_transfers: { inCopies: { teller_transfer_id: 'NULL' } } },
  },
];
