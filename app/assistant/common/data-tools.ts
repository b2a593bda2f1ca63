// What the model may read of the books without a screen. The page offers these tools, and the server carries them out.

export interface ToolSchema {
  name: string;
  description: string;
  /**
   * Without `required`, no field has to be given; a field left out of it, such as `limit` in
   * `query_books`, is optional.
   */
  input_schema: { type: 'object'; properties: Record<string, object>; required?: string[] };
}

/**
 * The list below is typed with this union, so a misspelt or unknown tool name there does not
 * compile. The reverse is not checked: a name added here without an entry below compiles, and the
 * model is never offered that tool.
 */
export type DataToolName =
  'get_financial_summary' | 'get_account_balance' | 'find_party' | 'query_books' | 'search_help';

/**
 * The model chooses a tool by these descriptions alone, so they say when to use it and what comes
 * back. The values of an `enum` stand in the schema and, for `query_books`, in the description
 * too; change both together.
 */
export const DATA_TOOLS: readonly (ToolSchema & { name: DataToolName })[] = [
  {
    name: 'get_financial_summary',
    description: "This company's income, expenses, and net income (year to date) plus top expense accounts.",
    input_schema: { type: 'object', properties: {} },
  },
  {
    name: 'get_account_balance',
    description: 'Balances of accounts whose name matches a query (e.g. "checking", "advertising").',
    input_schema: { type: 'object', properties: { name_query: { type: 'string' } }, required: ['name_query'] },
  },
  {
    name: 'find_party',
    description: 'Find a customer or vendor by partial name (returns ids + names).',
    input_schema: {
      type: 'object',
      properties: { kind: { type: 'string', enum: ['customer', 'vendor'] }, name_query: { type: 'string' } },
      required: ['kind', 'name_query'],
    },
  },
  {
    name: 'query_books',
    description: 'Read-only lookups. kind = overdue_invoices | unpaid_bills | recent_transactions.',
    input_schema: {
      type: 'object',
      properties: {
        kind: { type: 'string', enum: ['overdue_invoices', 'unpaid_bills', 'recent_transactions'] },
        limit: { type: 'integer' },
      },
      required: ['kind'],
    },
  },
  {
    name: 'search_help',
    description:
      'Search the Corvanta Pro help documentation for how a feature works, the right steps, terminology, or which option/account a concept maps to. Use this when you are unsure how to do something or what the user means. query = keywords (e.g. "write off bad debt", "reconcile", "sales account").',
    input_schema: { type: 'object', properties: { query: { type: 'string' } }, required: ['query'] },
  },
];
