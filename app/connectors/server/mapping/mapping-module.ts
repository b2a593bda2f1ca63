// Which of its accounts a company uses for what a service reports. Each connector describes its fields; everything else about
// them is the same for all. The system proposes accounts, and only people save them.

import type { AccountType } from '../../../frame/common/account-types.ts';
import { database, type Runner } from '../../../frame/server/database.ts';
import { readId } from '../../../frame/server/routes.ts';
import { trustRefusal } from '../../../ledger/server/journal/trust-refusal.ts';
import type { MappingField, MappingQuestion } from '../../common/integrations.ts';
import { type AccountMapping, type Answers, getMapping, type SavedMapping, saveMapping } from './mapping-store.ts';

export type { MappingField } from '../../common/integrations.ts';
export type { AccountMapping, Answers, SavedMapping } from './mapping-store.ts';

export interface Question extends MappingQuestion {
  /** The sentence for somebody who left it unanswered. */
  unanswered?: string;
}

export interface ChartAccount {
  id: number;
  account_number: string | null;
  account_name: string;
  account_type: AccountType;
  system_account_type: string | null;
  is_trust_account: boolean;
}

/**
 * The first account of these types whose name has one of the patterns, tried in their order; with `isFallback` any account of
 * the types rather than none.
 */
export type PickAccount = (
  types: readonly AccountType[],
  patterns: readonly RegExp[],
  isFallback?: boolean,
) => number | null;

export interface MappingToolkit {
  errors: string[];
  warnings: string[];
  /** Whether both fields name the same account. */
  same(field: string, other: string): boolean;
  byId: ReadonlyMap<number, NamedAccount>;
}

type NamedAccount = Pick<ChartAccount, 'id' | 'account_name' | 'account_type' | 'is_trust_account'>;

export interface MappingDescription {
  slug: string;
  /** What the connector records, in the plural: "Stripe charges". */
  noun: string;
  fieldTypes: Readonly<Record<string, readonly AccountType[]>>;
  fieldLabels: Readonly<Record<string, string>>;
  requiredFields(answers: Answers): readonly string[];
  /** What people should know when they choose. */
  hint?: string;
  questions?: readonly Question[];
  suggest(pick: PickAccount, chart: readonly ChartAccount[], answers: Answers): Record<string, number | null>;
  validateExtra?(mapping: AccountMapping, answers: Answers, toolkit: MappingToolkit): void;
  /** Why clients' money is no place for what is recorded, where there is more to say than that it isn't. */
  trustRefusal?(accountName: string): string;
  /** Fields that depend on what the connected account has. */
  dynamicFields?(companyId: number): Promise<MappingField[]>;
}

export interface Validation {
  valid: boolean;
  errors: string[];
  warnings: string[];
}

export interface MappingModule extends Omit<MappingDescription, 'suggest' | 'validateExtra' | 'questions'> {
  QUESTIONS: readonly Question[];
  suggestMapping(companyId: number, answers?: Answers): Promise<Record<string, number | null>>;
  validateMapping(companyId: number, mapping: AccountMapping, answers?: Answers): Promise<Validation>;
  /** Null until somebody has saved one: then nothing is recorded either. */
  getMapping(companyId: number, client?: Runner): Promise<SavedMapping | null>;
  saveMapping(companyId: number, mapping: AccountMapping, answers: Answers, userId: number | null): Promise<true>;
}

export function makeMappingModule(description: MappingDescription): MappingModule {
  const { slug, questions = [], suggest, validateExtra, ...published } = description;
  return {
    ...published,
    slug,
    QUESTIONS: questions,
    suggestMapping: async (companyId, answers = {}) => {
      const chart = await loadChart(companyId);
      const none = Object.fromEntries(Object.keys(description.fieldTypes).map((field) => [field, null]));
      return { ...none, ...suggest(pickFrom(chart), chart, answers) };
    },
    validateMapping: (companyId, mapping, answers = {}) => validate(description, companyId, mapping, answers),
    getMapping: (companyId, client = database) => getMapping(client, companyId, slug),
    saveMapping: (companyId, mapping, answers, userId) => saveMapping(companyId, slug, mapping, answers, userId),
  };
}

/** Numbered accounts come first. */
export async function loadChart(companyId: number): Promise<ChartAccount[]> {
  const { rows } = await database.query<ChartAccount>(
    `SELECT id, account_number, account_name, account_type, system_account_type, is_trust_account
     FROM accounts WHERE company_id = $1 AND is_active IS NOT FALSE
     ORDER BY NULLIF(account_number, '') NULLS LAST, account_name`,
    [companyId],
  );
  return rows;
}

const pickFrom =
  (chart: readonly ChartAccount[]): PickAccount =>
  (types, patterns, isFallback = false) => {
    const candidates = chart.filter((account) => types.includes(account.account_type) && !account.is_trust_account);
    for (const pattern of patterns) {
      const found = candidates.find((account) => pattern.test(account.account_name));
      if (found) return found.id;
    }
    return isFallback ? (candidates[0]?.id ?? null) : null;
  };

/** One pattern of several words, found anywhere in a name. */
export const anyOf = (...words: string[]): RegExp => new RegExp(words.join('|'), 'i');

const isEmpty = (value: unknown) => value === null || value === undefined || value === '';

async function validate(
  description: MappingDescription,
  companyId: number,
  mapping: AccountMapping,
  answers: Answers,
): Promise<Validation> {
  const { questions = [], fieldTypes, fieldLabels, noun, validateExtra } = description;
  const errors = questions
    .filter((question) => question.required !== false && !isAnswered(question, answers))
    .map(({ unanswered, label }) => unanswered ?? `Answer "${label}" first — the mapping depends on it.`);
  const warnings: string[] = [];
  const byId = await readNamed(companyId, mapping);
  for (const field of description.requiredFields(answers))
    if (isEmpty(mapping[field]))
      errors.push(`${fieldLabels[field] ?? field} must be chosen before ${noun} can be recorded.`);
  for (const [field, types] of Object.entries(fieldTypes)) {
    const value = mapping[field];
    if (isEmpty(value) || typeof value === 'object') continue;
    const account = byId.get(readId(value) ?? 0);
    const problem = problemOf(account, types);
    if (account?.is_trust_account && description.trustRefusal)
      errors.push(description.trustRefusal(account.account_name));
    else if (problem) errors.push(`${fieldLabels[field] ?? field}: ${problem}`);
  }
  const same = (field: string, other: string) =>
    readId(mapping[field]) !== null && readId(mapping[field]) === readId(mapping[other]);
  validateExtra?.(mapping, answers, { errors, warnings, same, byId });
  return { valid: errors.length === 0, errors, warnings };
}

/** What is wrong with the account that a field names, or null. */
export function problemOf(account: NamedAccount | undefined, types: readonly AccountType[]): string | null {
  if (!account) return 'that account does not exist in this company.';
  if (account.is_trust_account) return trustRefusal(account.account_name).message;
  if (types.includes(account.account_type)) return null;
  return `"${account.account_name}" is a ${account.account_type} account. Choose ${types.join(' or ')} instead.`;
}

function isAnswered({ key, type }: Question, answers: Answers): boolean {
  return type === 'boolean' ? typeof answers[key] === 'boolean' : !isEmpty(answers[key]);
}

/** Accounts of this company alone: another one's is as good as none. */
async function readNamed(companyId: number, mapping: AccountMapping): Promise<Map<number, NamedAccount>> {
  const values = Object.values(mapping).flatMap((value) =>
    typeof value === 'object' && value !== null ? Object.values(value) : [value],
  );
  const { rows } = await database.query<NamedAccount>(
    `SELECT id, account_name, account_type, is_trust_account
     FROM accounts WHERE company_id = $1 AND id = ANY ($2)`,
    [companyId, values.map(readId).filter((id) => id !== null)],
  );
  return new Map(rows.map((account) => [account.id, account]));
}
