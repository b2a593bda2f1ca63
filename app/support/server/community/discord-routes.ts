import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import type { Route } from '../../../frame/server/routes.ts';
import { authorizationAddress, completeLink, readLink, removeLink } from './discord.ts';

export const discordRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/discord/auth-url',
    access: 'signedIn',
    failure: 'Failed to generate Discord auth URL',
    handle: async (call) => {
      requireLocalPerson(call);
      return { url: await authorizationAddress(call.user) };
    },
  },
  {
    method: 'GET',
    path: '/api/discord/status',
    access: 'signedIn',
    failure: 'Failed to get Discord status',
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
    path: '/api/discord/callback',
    access: 'public',
    handle: async ({ query: { code, state }, reply }) => {
      const error = await completeLink(code, state).catch((failure) => {
        console.error('The link to Discord failed:', failure);
        return 'callback_failed' as const;
      });
      return reply.redirect(error ? `/?discord_error=${error}` : '/?discord_success=true');
    },
  },
];
