/*
 * Checks the fields of a new or an existing user: name and e-mail are cleaned, then the cleaned
 * body goes to `checkBody` with a list of rules. Their order matters, since the first broken one
 * gives the sentence of the refusal.
 */
import {
  type CheckedBody,
  checkBody,
  fieldsOf,
  hasLength,
  type Rule,
  sanitizeString,
  validateEmail,
} from './field-rules.ts';

export interface Registration {
  username: string;
  email: string;
  password: string;
}

/** Cleans user name and e-mail; the password stays as it was typed. */
export function validateUserRegistration(body: unknown): CheckedBody<Registration> {
  // `others` keeps the password and fields without a rule, such as a plan, and they stay in the
  // body.
  const { username, email, ...others } = cleanIdentity(body);
  const { password } = others;
  return checkBody({ ...others, username, email, password } as Registration, [
    [Boolean(username && email && password), 'Username, email, and password are required'],
    ...identityRules(username, email),
    [hasLength(password, 6, Number.POSITIVE_INFINITY), 'Password must be at least 6 characters long'],
    [hasLength(password, 6, 128), 'Password cannot exceed 128 characters'],
  ]);
}

/** The same rules for the name and e-mail of somebody who is registered already. */
export function validateUserIdentity(body: unknown): CheckedBody<Omit<Registration, 'password'>> {
  const { username, email } = cleanIdentity(body);
  // Other fields are left out here, a password too.
  return checkBody({ username, email } as Registration, [
    [Boolean(username && email), 'Username and email are required'],
    ...identityRules(username, email),
  ]);
}

function cleanIdentity(body: unknown): Record<string, unknown> {
  const fields = fieldsOf(body);
  return { ...fields, username: sanitizeString(fields.username), email: sanitizeString(fields.email) };
}

function identityRules(username: unknown, email: unknown): Rule[] {
  // A missing name would pass the pattern as the text 'undefined', so both callers put their rule
  // for required fields first.
  return [
    [hasLength(username, 3, 50), 'Username must be between 3 and 50 characters'],
    [/^[A-Za-z0-9_-]+$/.test(String(username)), 'Username can only contain letters, numbers, underscores, and hyphens'],
    [validateEmail(email), 'Please enter a valid email address'],
  ];
}
