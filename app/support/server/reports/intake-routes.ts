// Takes the problem reports of all installations, where there is a support store. Their pages send them straight here,
// whatever address they were loaded from.

import { limitRequests } from '../../../admin/server/attempts.ts';
import { networkOf } from '../../../frame/server/addresses.ts';
import { branding } from '../../../frame/server/branding.ts';
import { logError } from '../../../frame/server/health/error-log.ts';
import { hasSupportStore } from '../../../frame/server/health/support-store.ts';
import { sendEmail } from '../../../frame/server/mail.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { behind, type Call, type Route } from '../../../frame/server/routes.ts';
import { saveAutomaticReport } from './automatic-reports.ts';
import { type TextFields, textOf } from './report-texts.ts';
import { saveReport } from './reports.ts';

/** A picture of 5 MB is 7 MB as text. */
const bodyLimit = 8 * 1024 * 1024;

/** Without a store, there is nothing at these addresses. */
export async function whereStoreIs(call: Call): Promise<Call> {
  if (!hasSupportStore()) throw notFound('There is nothing at this address.');
  return call;
}

export const intakeRoutes: Route[] = behind(whereStoreIs, [
  { method: 'POST', path: '/api/bug-reports', anyOrigin: true, bodyLimit, handle: takeReport },
  { method: 'POST', path: '/api/bug-reports/auto', anyOrigin: true, handle: takeAutomaticReport },
]);

async function takeReport({ body, ip }: Call) {
  const address = textOf(body.contact_email, 'contact_email');
  requireTexts(body, address);
  await limitRequests([
    { key: `reports from ${networkOf(ip)}`, most: 30 },
    // Each one sends a message there.
    { key: `reports of ${address.toLowerCase()}`, most: 10 },
  ]);
  const id = await saveReport(body).catch(refuseForNow);
  void confirm(address, id);
  return {
    success: true,
    report_id: id,
    message: 'Thank you for letting us know about this issue.',
    details:
      `We've received your report (#${id}) and our team will review it promptly. ` +
      `We'll follow up at ${address} if we need any additional information.`,
    next_steps: [
      'Our team will review your report within 24-48 hours',
      "You'll receive an email confirmation shortly",
      "We'll notify you when the issue is resolved",
    ],
  };
}

async function takeAutomaticReport({ body, ip }: Call) {
  await limitRequests([{ key: `automatic reports from ${networkOf(ip)}`, most: 60 }]);
  return { success: true, stored: await saveAutomaticReport(body) };
}

/** Only the first one that is missing is named. What is no address can't be answered, so it counts as missing. */
function requireTexts(body: TextFields, address: string): void {
  const required: Array<[field: string, isThere: boolean, sentence: string]> = [
    [
      'contact_email',
      /^[^\s@,;:<>()"]+@[^\s@,;:<>()"]+$/.test(address),
      'Please provide your email address so we can follow up with you.',
    ],
    ['subject', textOf(body.subject, 'subject') !== '', 'Please provide a brief summary of the issue.'],
    [
      'description',
      textOf(body.description, 'description') !== '',
      'Please describe what happened so we can help you.',
    ],
  ];
  const absent = required.find(([, isThere]) => !isThere);
  if (absent) throw badRequest(absent[2], { field: absent[0] });
}

function refuseForNow(error: unknown): never {
  console.error('A problem report could not be stored:', error);
  logError(error, { route: '/api/bug-reports', method: 'POST' });
  const { supportEmail } = branding.company;
  throw new Refusal(
    500,
    `We encountered a problem submitting your report. Please try again, or email ${supportEmail} directly.`,
    { fallback_email: supportEmail },
  );
}

/** Nothing of the report stands in it: whoever gives somebody else's address must not write to them this way. */
async function confirm(address: string, id: number): Promise<void> {
  const { company } = branding;
  const sentences = [
    `We have received your report and given it the number ${id}.`,
    `Our team will review it and write to you at this address. If you have sent no report, you can ignore this message.`,
    `${company.name} Support`,
  ];
  const page = sentences.map((sentence) => `<p>${sentence}</p>`).join('');
  await sendEmail(address, `We have received your report #${id}`, page, sentences.join('\n\n'));
}
