/*
 * Turns the unknown body of a request into a cleaned account or a sentence that says what is
 * wrong. Name and number are sanitized first, and the rules then judge the cleaned values.
 */
import { accountTypes } from '../../frame/common/account-types.ts';
import {
  type CheckedBody,
  checkBody,
  fieldsOf,
  hasLength,
  isEmptyField,
  sanitizeString,
  validateAccountNumber,
} from '../../frame/common/field-rules.ts';

export interface AccountPayload {
  accountNumber: string | null;
  accountName: string;
  accountType: string;
  /**
   * May stay a string such as '17', since the check does not convert it.
   */
  parentAccountId?: number | string | null;
  [further: string]: unknown;
}

export function validateAccountData(body: unknown): CheckedBody<AccountPayload> {
  const fields = fieldsOf(body);
  const accountName = sanitizeString(fields.accountName);
  const accountNumber = sanitizeString(fields.accountNumber);
  const { accountType, parentAccountId } = fields;
  // The cleaned values come after the spread so that they replace the raw ones; further fields
  // pass through unchanged. An empty number is stored as null.
  return checkBody({ ...fields, accountName, accountNumber: accountNumber || null } as AccountPayload, [
    [!isEmptyField(accountName) && !isEmptyField(accountType), 'Account name and type are required'],
    [hasLength(accountName, 2, 100), 'Account name must be between 2 and 100 characters'],
    [
      validateAccountNumber(accountNumber),
      'Invalid account number format. Use only letters, numbers, hyphens, and underscores (max 20 characters)',
    ],
    [(accountTypes as readonly unknown[]).includes(accountType), 'Invalid account type selected'],
    [isEmptyField(parentAccountId) || isPositiveWhole(parentAccountId), 'Invalid parent account ID'],
  ]);
}

/**
 * Number alone would accept [17] or true, so other types become NaN and fail. '2.5' fails as a
 * fraction, '0' by the sign test.
 */
function isPositiveWhole(value: unknown): boolean {
  const number = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN;
  return Number.isInteger(number) && number > 0;
}
