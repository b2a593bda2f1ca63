// Where the maker's staff read the problem reports. They have one account of their own, which the settings name, and no
// user of the installation gets in.

import { fileTypeFromBuffer } from 'file-type';
import { limitGuesses } from '../../../admin/server/attempts.ts';
import { isPasswordOf } from '../../../admin/server/passwords.ts';
import { bearerToken } from '../../../frame/server/access/access.ts';
import { signToken, verifyToken } from '../../../frame/server/access/token-secret.ts';
import { networkOf } from '../../../frame/server/addresses.ts';
import { forbidden, Refusal } from '../../../frame/server/refusal.ts';
import { behind, type Call, pathId, type Route } from '../../../frame/server/routes.ts';
import { whereStoreIs } from './intake-routes.ts';
import { changeReport, deleteReport, exportReports, findPicture, findReport, listReports } from './reports.ts';

const lifetimeSeconds = 24 * 60 * 60;
const missing = 'Bug report not found';
/**
 * Compared with the type found in the content itself; everything outside this set goes out as a
 * download.
 */
const shownPictures = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);

/**
 * The order decides the answer: without a support store the address doesn't exist at all, without
 * a token the caller gets 401, and with a token that is invalid or not an administrator's, a
 * refusal that says which of the two it is.
 */
async function authenticateAdmin(call: Call): Promise<Call> {
  await whereStoreIs(call);
  const token = bearerToken(call);
  if (!token) throw new Refusal(401, 'Please sign in.');
  const claims = await verifyToken(token);
  if (!claims) throw forbidden('Your session has ended. Please sign in again.');
  // A valid token isn't enough. The claim is set by the sign-in below, and it is what sets these
  // tokens apart from others that pass the same verification.
  if (!claims.isAdmin) throw forbidden('Admin access required');
  return call;
}

export const backOfficeRoutes: Route[] = [
  ...behind(whereStoreIs, [
    { method: 'GET', path: '/admin', handle: ({ reply }) => reply.sendFile('admin.html') },
    { method: 'POST', path: '/api/admin/login', failure: 'Login failed', handle: signIn },
  ]),
  ...behind(authenticateAdmin, [
    {
      method: 'GET',
      path: '/api/admin/bug-reports',
      failure: 'Failed to fetch bug reports',
      // Without a limit 50 reports are listed, and a request for 2,000 gets 500. The offset starts
      // at 0 and has no such cap.
      handle: ({ query: { status, severity, limit, offset } }) =>
        listReports({ status, severity, limit: Math.min(wholeNumber(limit, 50), 500), offset: wholeNumber(offset, 0) }),
    },
    {
      method: 'GET',
      path: '/api/admin/bug-reports/export',
      failure: 'Failed to export bug reports',
      handle: async () => {
        const reports = await exportReports();
        return { bug_reports: reports, total_reports: reports.length, exported_at: new Date().toISOString() };
      },
    },
    {
      method: 'GET',
      path: '/api/admin/bug-reports/:id',
      failure: 'Failed to fetch bug report',
      handle: async (call) => ({ bug_report: await findReport(pathId(call, missing)) }),
    },
    {
      method: 'GET',
      path: '/api/admin/bug-reports/:id/screenshot',
      failure: 'Failed to fetch bug report',
      handle: answerPicture,
    },
    {
      method: 'PATCH',
      path: '/api/admin/bug-reports/:id',
      failure: 'Failed to update bug report',
      handle: async (call) => ({ success: true, bug_report: await changeReport(pathId(call, missing), call.body) }),
    },
    {
      method: 'DELETE',
      path: '/api/admin/bug-reports/:id',
      failure: 'Failed to delete bug report',
      handle: async (call) => {
        await deleteReport(pathId(call, missing));
        return { success: true, message: 'Bug report deleted' };
      },
    },
  ]),
];

/** Without a password in the settings nobody gets in. */
async function signIn({ body, ip }: Call) {
  // The name falls back to admin only when the setting is absent; the password hash has no
  // fallback.
  const { ADMIN_USERNAME: name = 'admin', ADMIN_PASSWORD_HASH: hash } = process.env;
  // A wrong name leaves the account undefined but still goes through the password check and the
  // limit, so it ends in the same answer as a wrong password.
  const account = hash && body.username === name ? { password_hash: hash } : undefined;
  // Guesses are counted per network and not per name, so trying other names from the same place
  // doesn't start a new count.
  const limits = [{ key: `back office from ${networkOf(ip)}`, most: 10 }];
  // A wrong password is handed on as undefined, not false, so the limiter gets either true or
  // nothing.
  const isRight = await limitGuesses(
    limits,
    async () => (await isPasswordOf(account, String(body.password ?? ''))) || undefined,
  );
  if (!isRight) throw new Refusal(401, 'Invalid credentials');
  // The token carries the administrator claim that the guard above asks for, and is signed for 24
  // hours, which is 86,400 seconds.
  return { token: await signToken({ userId: 0, username: name, isAdmin: true }, lifetimeSeconds), username: name };
}

/** Strangers send them: what is no picture by its content is only ever offered as a download. */
async function answerPicture(call: Call) {
  const content = await findPicture(pathId(call, missing));
  // The type is read from the bytes, not from anything the sender claimed. Unrecognised content
  // gives an empty type, which is in no list and so becomes a download.
  const type = (await fileTypeFromBuffer(content))?.mime ?? '';
  const isShown = shownPictures.has(type);
  // The nosniff header keeps browsers from guessing another type than the one stated here, which
  // would undo the choice between showing and downloading.
  return call.reply
    .header('Content-Type', isShown ? type : 'application/octet-stream')
    .header('Content-Disposition', isShown ? 'inline' : 'attachment')
    .header('X-Content-Type-Options', 'nosniff')
    .header('Cache-Control', 'no-store')
    .send(content);
}

/**
 * Missing text, words and negative numbers give the fallback, because NaN fails the comparison
 * too. Digits at the start are enough: 12abc becomes 12. The cap is the largest 32-bit signed
 * integer, so longer numbers are cut down to it.
 */
function wholeNumber(text: string | undefined, otherwise: number): number {
  const number = Number.parseInt(text ?? '', 10);
  return number >= 0 ? Math.min(number, 2_147_483_647) : otherwise;
}
