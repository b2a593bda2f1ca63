// Has customers sign estimates behind a link, and brings their answers: at once when asked, and every few minutes while a
// link is open and somebody looks at the page.

import { showMailInstructions } from '../../../documents/browser/email-dialog.ts';
import { promptUser } from '../../../frame/browser/dialogs.ts';
import { confirmDialog } from '../../../frame/browser/modal.ts';
import { showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../frame/browser/request.ts';
import { mayWrite, onCompanyChanged, state } from '../../../frame/browser/state.ts';
import type { AcceptanceNews } from '../../common/acceptance.ts';
import type { StoredEstimate } from '../../common/estimates.ts';
import { estimatesChanged } from '../changes.ts';

interface CheckResult {
  /** How many estimates were asked about. */
  checked: number;
  updated: AcceptanceNews[];
}

const checkEveryMs = 5 * 60_000;
const question = `Send a secure acceptance link to which email?

(The customer will receive a link that lets them review and electronically sign the estimate.)`;

let checkTimer: ReturnType<typeof setTimeout> | undefined;
/** The server is asked once at a time. */
let latestCheck: Promise<unknown> = Promise.resolve();
const answerListeners = new Set<(news: readonly AcceptanceNews[]) => void>();

onCompanyChanged(() => clearTimeout(checkTimer));

/** Hears what customers have answered. */
export function onEstimatesAnswered(listener: (news: readonly AcceptanceNews[]) => void): void {
  answerListeners.add(listener);
}

/** Mails the customer a link to sign. True when the estimate has one now. */
export async function sendForAcceptance({ id, customer_email }: StoredEstimate): Promise<boolean> {
  const typed = await promptUser(question, customer_email ?? '', { title: 'Send for Acceptance', okLabel: 'Send' });
  if (typed === null) return false;
  if (!typed.includes('@')) {
    showNotice('Please enter a valid email address', 'error');
    return false;
  }
  try {
    const sent = request('POST', `/api/estimates/${id}/send-for-acceptance`, { recipientEmail: typed.trim() });
    const { recipient } = await showProgress('Sending…', sent);
    showNotice(`Acceptance link sent to ${recipient}`, 'success');
  } catch (error) {
    if (!(error instanceof RequestError && error.body?.link)) throw error;
    await offerOwnMail(error);
  }
  checkLater();
  await estimatesChanged();
  return true;
}

/** The link is ready, but the company's mail account didn't take it: the user's own mail program may. */
async function offerOwnMail({ message, body }: RequestError): Promise<void> {
  if (body.errorType === 'GMAIL_APP_PASSWORD_REQUIRED' && body.instructions)
    await showMailInstructions(body.instructions);
  const agrees = await confirmDialog({
    title: 'The link was not sent',
    message: `${message}\n\nYou can send it with your own mail program: ${body.link}`,
    confirmText: 'Write the e-mail',
    cancelText: 'Close',
  });
  if (agrees) location.href = body.mailto;
}

/** Asks for the customers' answers to one estimate or to all that have an open link. It never fails. */
export function checkEstimateAcceptances(estimateId?: number): Promise<CheckResult> {
  const check = latestCheck.then(() => askServer(estimateId));
  latestCheck = check;
  return check;
}

async function askServer(estimateId?: number): Promise<CheckResult> {
  const { companyId } = state;
  const nothing = { checked: 0, updated: [] };
  // What customers have answered is written down by whoever asks.
  if (companyId === null || !mayWrite()) return nothing;
  try {
    const result = await request<CheckResult>('POST', '/api/estimates/check-acceptances', { estimateId });
    if (companyId !== state.companyId) return nothing;
    if (result.checked > 0) checkLater();
    await announce(result.updated);
    return result;
  } catch (error) {
    console.error('The answers to estimates could not be read:', error);
    return nothing;
  }
}

function checkLater(): void {
  clearTimeout(checkTimer);
  checkTimer = setTimeout(() => {
    if (document.visibilityState === 'visible') void checkEstimateAcceptances();
    else checkLater();
  }, checkEveryMs);
}

async function announce(news: readonly AcceptanceNews[]): Promise<void> {
  for (const { estimate_number: number, status, signer } of news) {
    if (status === 'accepted')
      showNotice(`Estimate ${number} was accepted and signed${signer ? ` by ${signer}` : ''}!`, 'success');
    else showNotice(`Estimate ${number} was declined by the customer.`, 'warning');
  }
  if (news.length === 0) return;
  for (const listener of answerListeners) listener(news);
  await estimatesChanged();
}
