// Checks what was typed against rules, field by field, and says what is wrong with each.
import { parseAmount } from '../common/money.ts';

/** Throws an error whose message describes the problem. */
export type Validator = (value: unknown, label: string) => void;

export interface FieldRule {
  validator: Validator;
  /** The field's name in messages, where its key is no word for people. */
  fieldName?: string;
}

export function validateForm(
  data: Record<string, unknown>,
  rules: Record<string, readonly FieldRule[]>,
): { valid: boolean; errors: Record<string, string> } {
  const errors: Record<string, string> = {};
  for (const [field, fieldRules] of Object.entries(rules)) {
    const problem = firstProblem(field, data[field], fieldRules);
    if (problem !== null) errors[field] = problem;
  }
  return { valid: Object.keys(errors).length === 0, errors };
}

/** Ready-made checks; all but `required` let an empty field pass. */
export const validators = {
  required: refuse((text) => text === '', 'is required'),
  email: refuse((text) => text !== '' && !/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text), 'must be an e-mail address'),
  amount: refuse((text) => text !== '' && parseAmount(text) === null, 'must be an amount'),
};

function refuse(isWrong: (text: string) => boolean, complaint: string): Validator {
  return (value, label) => {
    if (isWrong(String(value ?? '').trim())) throw new Error(`${label} ${complaint}`);
  };
}

function firstProblem(field: string, value: unknown, rules: readonly FieldRule[]): string | null {
  for (const { validator, fieldName } of rules) {
    try {
      validator(value, fieldName ?? field);
    } catch (error) {
      return error instanceof Error ? error.message : String(error);
    }
  }
  return null;
}
