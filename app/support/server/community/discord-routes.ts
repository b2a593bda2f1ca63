/*
 * Lets a signed-in user link a Discord account, see the link and undo it. The way begins at the
 * auth-url route, which gets a signed state and marks the browser with it. Discord then sends a
 * browser to the public callback with a code and that state, and the outcome goes to the page as a
 * parameter of a redirect.
 */
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { askOtherBrowser, markBrowser } from '../../../frame/server/access/outside-sign-in.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { authorizationAddress, completeLink, readClaims, readLink, removeLink } from './discord.ts';

/**
 * Shared by the route and the mark on the browser, so that the two can't drift apart.
 * DISCORD_REDIRECT_URI has to lead to this path as well.
 */
const callbackPath = '/api/discord/callback';

export const discordRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/discord/auth-url',
    access: 'signedIn',
    failure: 'Failed to generate Discord auth URL',
    handle: async (call) => {
      requireLocalPerson(call);
      const { url, state } = await authorizationAddress(call.user);
      markBrowser(call, callbackPath, state);
      return { url };
    },
  },
  {
    method: 'GET',
    path: '/api/discord/status',
    access: 'signedIn',
    failure: 'Failed to get Discord status',
    // Without a local user the id 0 is looked up. When no row has it, the answer is connected:
    // false and no name.
    handle: async (call) => ({
      ...(await readLink(call.localUserId ?? 0)),
      // Pages offer the community only where there is one.
      available: Boolean(process.env.DISCORD_CLIENT_ID),
      invite_url: process.env.DISCORD_INVITE_URL || null,
      help_url: process.env.DISCORD_HELP_URL || null,
    }),
  },
  {
    method: 'POST',
    path: '/api/discord/disconnect',
    access: 'signedIn',
    failure: 'Failed to disconnect Discord',
    handle: async (call) => {
      requireLocalPerson(call);
      await removeLink(call.user.id);
      return { success: true, message: 'Discord disconnected' };
    },
  },
  {
    method: 'GET',
    path: callbackPath,
    access: 'public',
    // Public, because the browser that comes back need not be the one that is signed in. Whose
    // account gets the link is read from the state, not from a session.
    handle: async (call) => {
      const { code, state } = call.query;
      const claims = await readClaims(state);
      // Asks only when there is a code and the claims hold. In the other cases completeLink runs
      // at once and names the error.
      const question =
        code && typeof claims === 'object' && askOtherBrowser(call, `Link your Discord account to ${claims.username}?`);
      if (question) return question;
      // Expected failures come back as a value. What is thrown, such as a failing database,
      // becomes callback_failed, so the person still lands on a page.
      const error = await completeLink(code, state).catch((failure) => {
        console.error('The link to Discord failed:', failure);
        return 'callback_failed' as const;
      });
      return call.reply.redirect(error ? `/?discord_error=${error}` : '/?discord_success=true');
    },
  },
];
