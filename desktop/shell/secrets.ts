// Passwords reach log lines and messages by ways that nobody thinks of, such as a failed program that repeats its
// command line. So whoever takes a password in hand names it here, and every text that leaves the shell is masked.

const known = new Set<string>();

export function keepSecret(secret: string | null | undefined): void {
  if (secret) known.add(secret);
}

export function maskSecrets(text: string): string {
  const longestFirst = [...known].sort((left, right) => right.length - left.length);
  return longestFirst.reduce((masked, secret) => masked.replace(placesOf(secret), '****'), text);
}

/**
 * Somebody's password may be "postgres", or "a". Messages would become unreadable, and tell by their gaps what it is, if
 * it were masked wherever it occurs: such a word is one only where passwords stand.
 */
function placesOf(secret: string): RegExp {
  const text = RegExp.escape(secret);
  const isOrdinary = secret.length < 6 || /^([a-z_-]{1,15}|\d{1,15})$/i.test(secret);
  if (!isOrdinary) return new RegExp(text, 'g');
  return new RegExp(`(?<=(password|passwd|pwd)["']?[\\s=:]+["']?|://[^\\s/@]*:)${text}(?!\\w)`, 'gi');
}

/** The message of whatever was thrown, fit for a log and for the user. */
export function messageOf(error: unknown): string {
  // A name with several addresses fails with one error for each and no message of its own.
  if (error instanceof AggregateError && !error.message && error.errors.length > 0) return messageOf(error.errors[0]);
  return maskSecrets(error instanceof Error ? error.message : String(error));
}
