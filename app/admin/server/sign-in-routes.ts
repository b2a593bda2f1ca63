// Registration, sign-in, sign-out and passwords.

import { fieldsOf } from '../../frame/common/field-rules.ts';
import { validateUserRegistration } from '../../frame/common/registration.ts';
import { bearerToken } from '../../frame/server/access/access.ts';
import { isInstallationAdminRequest, requireLocalPerson } from '../../frame/server/access/guards.ts';
import { endSession } from '../../frame/server/access/sessions.ts';
import { networkOf } from '../../frame/server/addresses.ts';
import { database } from '../../frame/server/database.ts';
import { dismissEndedSessions } from '../../frame/server/events.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { acceptedBody, type Call, created, pathId, type Route, type SignedInCall } from '../../frame/server/routes.ts';
import { limitRequests } from './attempts.ts';
import { changeOwnPassword, type PasswordChanger, setPassword, shortestPassword } from './passwords.ts';
import { resetPasswordByCode, sendResetCode } from './reset-codes.ts';
import { type Device, openUserSession, readSignedInUser, signIn } from './sign-in.ts';
import { registerUser } from './users.ts';

/**
 * The handlers check the form of what was sent and leave the work on accounts and sessions to the
 * imported functions, which refuse by throwing. Sign-out is public as well, because signOut has to
 * answer people whose session has already ended.
 */
export const signInRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/register',
    access: 'public',
    failure: 'Registration failed. Please try again.',
    handle: async (call) => {
      const { username, email, password } = acceptedBody(validateUserRegistration(call.body));
      // Comes before registerUser, so that a request over a limit creates no account. One key
      // holds for a network, the other for a name from anywhere. Names are unique in any case, so
      // "Anna" and "ANNA" have to share a counter.
      await limitRequests([
        { key: `registration from ${networkOf(call.ip)}`, most: 100 },
        { key: `registration of ${username.toLowerCase()}`, most: 10 },
      ]);
      const user = await registerUser(username, email, password);
      // Goes straight to openUserSession, past the password check and the guess limits of signIn.
      // The spread puts token and user beside the message.
      return created({ success: true, message: 'Welcome!', ...(await openUserSession(user, deviceOf(call))) });
    },
  },
  {
    method: 'POST',
    path: '/api/login',
    access: 'public',
    failure: 'Signing in failed. Please try again.',
    handle: async (call) => {
      const { username, password } = fieldsOf(call.body);
      // A missing or empty field is refused here, before signIn, and so doesn't count as a wrong
      // guess.
      if (!isText(username) || !isText(password)) throw badRequest('Please enter your username and password.');
      // The name loses blanks around it, so " anna " finds anna. The password is passed on
      // untouched, because blanks may belong to it.
      return { success: true, ...(await signIn(username.trim(), password, deviceOf(call))) };
    },
  },
  {
    method: 'GET',
    path: '/api/validate-token',
    access: 'signedIn',
    // Reads the user anew from the database, so a name, role or company that changed since sign-in
    // shows up here.
    handle: async (call) => ({ valid: true, user: await readSignedInUser(database, call.user.id) }),
  },
  {
    method: 'POST',
    path: '/api/logout',
    access: 'public',
    handle: signOut,
  },
  {
    method: 'POST',
    path: '/api/auth/forgot-password',
    access: 'public',
    failure: 'Failed to send reset email',
    handle: async (call) => {
      const { email } = fieldsOf(call.body);
      if (!isText(email)) throw badRequest('Please enter your email address');
      await sendResetCode(email.trim(), call.ip);
      // Has to be true for known and unknown addresses alike, hence the "if". sendResetCode
      // returns nothing that would tell them apart.
      return { success: true, message: 'If an account uses this email address, a reset code is on its way to it.' };
    },
  },
  {
    method: 'POST',
    path: '/api/auth/reset-password',
    access: 'public',
    failure: 'Failed to reset password',
    handle: async (call) => {
      const { token, newPassword } = fieldsOf(call.body);
      if (!isText(token) || !isText(newPassword)) throw badRequest('Token and new password are required');
      // Checked before the code is looked up: a password that is too short neither uses up the
      // code nor counts as a guess.
      if (isTooShort(newPassword)) throw badRequest('Password must be at least 6 characters');
      // `token` may be the eight characters from the mail or the whole token of 40, as
      // findUnusedCode accepts both. Blanks that were copied along are cut off, but those of the
      // new password stay.
      const wasSignedOut = await resetPasswordByCode(token.trim(), newPassword, call.ip);
      const done = 'Password has been reset successfully. You can now log in with your new password.';
      return { success: true, message: wasSignedOut ? `${done} Other devices have been signed out.` : done };
    },
  },
  {
    method: 'POST',
    path: '/api/users/change-password',
    access: 'signedIn',
    failure: 'Failed to change password',
    handle: async (call) => {
      requireLocalPerson(call);
      const { currentPassword, newPassword } = fieldsOf(call.body);
      if (!isText(currentPassword) || !isText(newPassword)) {
        throw badRequest('Both current and new passwords are required');
      }
      // The length of the new password alone is measured. A current one that is shorter than
      // today's minimum can still be replaced.
      if (isTooShort(newPassword)) throw badRequest('New password must be at least 6 characters long');
      await changeOwnPassword(changerOf(call), currentPassword, newPassword);
      return { message: 'Password changed successfully', passwordResetRequired: false };
    },
  },
  {
    method: 'POST',
    path: '/api/users/:id/reset-password',
    access: 'signedIn',
    failure: 'Failed to reset password',
    handle: async (call) => {
      requireLocalPerson(call);
      const { newPassword } = fieldsOf(call.body);
      // isText must come first: it makes sure that there is a string whose length isTooShort can
      // read.
      if (!isText(newPassword) || isTooShort(newPassword)) {
        throw badRequest('Invalid password', { message: 'Password must be at least 6 characters long' });
      }
      const userId = pathId(call, 'User not found');
      // The path says whose password changes, changerOf who asks for it and with which rights. The
      // caller sent only an id, so the name for the message comes back from setPassword.
      const { username, wasSignedOut } = await setPassword(changerOf(call), userId, newPassword);
      const done = 'Password reset successfully';
      return { message: wasSignedOut ? `${done}. ${username} has been signed out.` : done, userId, username };
    },
  },
];

/** Never refused: whoever leaves has left, also when the session had ended before or the database can not note it. */
async function signOut(call: Call): Promise<{ success: true; message: string }> {
  const token = bearerToken(call);
  try {
    // Without a token there is no session to end, but the step after it still runs and the answer
    // is the same.
    if (token) await endSession(database, token);
    await dismissEndedSessions();
    return { success: true, message: 'Logged out' };
  } catch (error) {
    // The error goes to the log alone. The page gets a success all the same, with a message that
    // differs.
    console.error('A session could not be ended at sign-out:', error);
    return { success: true, message: 'Logged out (server cleanup skipped)' };
  }
}

/**
 * Gathers who asks, by which session and with which rights, so that the functions in passwords.ts
 * need not know the call.
 */
function changerOf(call: SignedInCall): PasswordChanger {
  return {
    id: call.user.id,
    sessionToken: bearerToken(call) ?? '',
    administersUsers: isInstallationAdminRequest(call),
  };
}

/**
 * Describes where a request comes from, for the audit log and the sign-in limits. The fingerprint
 * is chosen by the client, so it is cut to 100 characters; every sign-in passes through here, so
 * the cut values still match each other. A missing or empty header becomes null, which must not
 * turn into text: wasLastSignedInOn takes null for no known device, and signInLimits then goes by
 * the address.
 */
function deviceOf(call: Call): Device {
  return {
    ip: call.ip,
    userAgent: call.headers['user-agent'] ?? '',
    fingerprint: call.headers['x-device-fingerprint']?.slice(0, 100) || null,
  };
}

/**
 * Body fields can be of any JSON type. A number, null or '' fails, while a string of blanks
 * passes.
 */
function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * A password of exactly the shortest length is accepted. `length` counts UTF-16 units, so one
 * emoji can count as two.
 */
function isTooShort(password: string): boolean {
  return password.length < shortestPassword;
}
