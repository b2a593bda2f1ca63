// The optional crash-report service. It takes part only where its client stands in the page, its endpoint is set and
// the user has agreed to reports.

import type { User } from '../state.ts';
import { autoBugReporter } from './report-consent.ts';

interface CrashClient {
  setUser(user: object | null): void;
  captureException(error: Error, details: { contexts: Record<string, object> }): void;
}

export function setSentryUserContext(user: User | null): void {
  if (!user) return;
  const { id, username, email, company_id } = user;
  client()?.setUser({ id, username, email, company_id });
}

export function clearSentryUserContext(): void {
  client()?.setUser(null);
}

export function reportCrash(error: Error, context: string, details: object): void {
  if (autoBugReporter.enabled) client()?.captureException(error, { contexts: { [context]: details } });
}

function client(): CrashClient | null {
  const page = window as unknown as { Sentry?: CrashClient; SENTRY_DSN?: string };
  return (page.SENTRY_DSN && page.Sentry) || null;
}
