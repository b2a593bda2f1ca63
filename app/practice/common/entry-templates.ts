// Patterns of journal entries that an accountant applies in the books of several clients. Amounts may hold names in braces,
// whose values are asked for each time.

export const templateCategories = [
  'depreciation',
  'accruals',
  'deferrals',
  'inventory',
  'adjustments',
  'other',
] as const;

export interface TemplateLine {
  /** Of the books in which the template was written. */
  account_id?: number | null;
  /** By these the account is found in other books. Templates of the system have nothing else. */
  account_number?: string | null;
  account_name?: string | null;
  debit: string;
  credit: string;
}

export interface EntryTemplate {
  id: number;
  company_id: number | null;
  user_id: number | null;
  template_name: string | null;
  template_type: string;
  description: string | null;
  category: string | null;
  template_data: { entries?: TemplateLine[] } | null;
  is_system_template: boolean;
  is_active: boolean;
  created_by: number | null;
}

const variable = /\{([^}]+)\}/g;

/** The names in braces, each once, as they are written: capitals and blanks count. */
export function extractTemplateVariables({ template_data: data }: Pick<EntryTemplate, 'template_data'>): string[] {
  const names = (data?.entries ?? []).flatMap((line) =>
    [line.debit, line.credit].flatMap((text) => [...(text ?? '').matchAll(variable)].map(([, name]) => name!)),
  );
  return [...new Set(names)];
}

/** The text of an amount with the values in place of their names. */
export function fillVariables(text: string, readValue: (name: string) => string): string {
  return text.replace(variable, (_, name: string) => readValue(name));
}

/** An account of another chart that is the same one by its name; where several are, the number tells. */
export function findAccountOf<Account extends { account_number: string | null; account_name: string }>(
  line: TemplateLine,
  accounts: readonly Account[],
): Account | undefined {
  const nameOf = (name: string | null | undefined) => name?.trim().toLowerCase();
  const namesakes = accounts.filter((account) => nameOf(account.account_name) === nameOf(line.account_name));
  return namesakes.find((account) => account.account_number === line.account_number) ?? namesakes[0];
}
