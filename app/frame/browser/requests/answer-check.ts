// What the page does by itself when the server refuses: some refusals concern the whole page, not the screen that
// asked.
import { sendAutoBugReport, truncateMiddle } from '../health/error-capture.ts';
import { showNotice } from '../notice.ts';
import { clientBooks } from '../places.ts';
import type { SentRequest } from '../request.ts';
import { askForCompany } from '../state.ts';
import { endRefusedSession } from './session.ts';

/** Conditions that the server expects and the user settles; they answer 5xx and are no faults. */
export const HANDLED_ERROR_TYPES = ['disconnected', 'timeout', 'service_unavailable', 'rate_limited'];

/** A wrong password is the form's business. */
const passwordForms = new Set(['/api/login', '/api/users/change-password']);

interface Refusal {
  error?: string;
  accessEnded?: boolean;
  permissionDenied?: boolean;
  code?: string;
  errorType?: string;
}

export async function checkAnswer(sent: SentRequest, answer: Response): Promise<void> {
  if (answer.ok || answer.status < 400) return;
  const text = await answer.clone().text();
  const refusal = readRefusal(text);
  if (refusal.accessEnded) clientBooks.content?.leave(refusal.error);
  else if (refusal.code === 'COMPANY_UNAVAILABLE')
    (await import('../main-app/company-start.ts')).handleNoActiveCompany();
  else if (refusal.code === 'NO_COMPANY_SELECTED') askForCompany();
  else if (refusesSession(sent, answer.status, refusal)) endRefusedSession(sent.authorization);
  // Lists say only that they could not be read. Who sends something learns it where that is.
  else if (sent.isForClient && sent.method === 'GET' && refusal.errorType === 'disconnected')
    showNotice(refusal.error ?? "The client's computer can't be reached.", 'warning');
  // A report of a fault there would carry the client's figures.
  else if (answer.status >= 500 && !sent.isForClient && !HANDLED_ERROR_TYPES.includes(refusal.errorType ?? ''))
    sendAutoBugReport(`${sent.method} ${sent.path} answered ${answer.status}`, truncateMiddle(text), 'normal');
}

function refusesSession({ path }: SentRequest, status: number, refusal: Refusal): boolean {
  if (status === 401) return !refusal.errorType && !passwordForms.has(path);
  return status === 403 && refusal.permissionDenied !== true;
}

function readRefusal(text: string): Refusal {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}
