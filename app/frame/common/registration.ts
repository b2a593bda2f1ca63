import { type CheckedBody, checkBody, fieldsOf, hasLength, sanitizeString, validateEmail } from './field-rules.ts';

export interface Registration {
  username: string;
  email: string;
  password: string;
}

/** Cleans user name and e-mail; the password stays as it was typed. */
export function validateUserRegistration(body: unknown): CheckedBody<Registration> {
  const fields = fieldsOf(body) as Partial<Registration>;
  const username = sanitizeString(fields.username);
  const email = sanitizeString(fields.email);
  const { password } = fields;
  return checkBody({ ...fields, username, email, password } as Registration, [
    [Boolean(username && email && password), 'Username, email, and password are required'],
    [hasLength(username, 3, 50), 'Username must be between 3 and 50 characters'],
    [/^[A-Za-z0-9_-]+$/.test(String(username)), 'Username can only contain letters, numbers, underscores, and hyphens'],
    [validateEmail(email), 'Please enter a valid email address'],
    [hasLength(password, 6, Number.POSITIVE_INFINITY), 'Password must be at least 6 characters long'],
    [hasLength(password, 6, 128), 'Password cannot exceed 128 characters'],
  ]);
}
