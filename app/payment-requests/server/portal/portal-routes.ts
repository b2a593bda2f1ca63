// The payees' portal: who may send requests through it, and the exchange with the service that hosts it.
import { authorOf } from '../../../frame/server/audit.ts';
import { isKnownToCloud } from '../../../frame/server/cloud.ts';
import { query } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { notFound, Refusal } from '../../../frame/server/refusal.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../../frame/server/routes.ts';
import type { PortalState } from '../../common/portal.ts';
import { listStillOpen, pushInvitation, tamrixPushProfileToCloud } from './portal-sync.ts';
import { deletePortalUser, invite, listPortalUsers, missingUser, togglePortalUser } from './portal-users.ts';
import { changeProfile, createProfile, deleteProfile, listProfiles, missingProfile, rotateToken } from './profiles.ts';
import { countWaiting, pullSubmissions } from './pull.ts';
import { drawQrCode } from './qr-code.ts';

const userId = (call: CompanyCall) => pathId(call, missingUser);
const profileId = (call: CompanyCall) => pathId(call, missingProfile);

/**
 * Goes into both lists, users and profiles, so that either answer tells how the exchange with the
 * host stands.
 */
const readState = async (companyId: number): Promise<PortalState> => ({
  is_connected: await isKnownToCloud(),
  still_open: await listStillOpen(companyId),
});

export const portalRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/tamrix/portal-users',
    failure: 'Failed to fetch portal users',
    handle: async ({ companyId }) => ({
      success: true,
      portal_users: await listPortalUsers(companyId),
      ...(await readState(companyId)),
    }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/portal-users',
    failure: 'Failed to invite portal user',
    handle: async (call) => {
      // Takes cloud_state and updated_at out and sends everything else. Another field that invite
      // returns goes to the client unless it is named here.
      const { cloud_state: _, updated_at: __, ...portal_user } = await invite(authorOf(call), call.body);
      return created({ success: true, portal_user });
    },
  },
  {
    method: 'PATCH',
    path: '/api/tamrix/portal-users/:id/toggle',
    failure: 'Failed to toggle portal user',
    handle: async (call) => ({ success: true, is_active: await togglePortalUser(authorOf(call), userId(call)) }),
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/portal-users/:id',
    failure: 'Failed to delete portal user',
    handle: async (call) => {
      await deletePortalUser(authorOf(call), userId(call));
      return { success: true, message: 'Portal user deleted' };
    },
  },

  {
    method: 'GET',
    path: '/api/tamrix/portal-profiles',
    failure: 'Failed to fetch portal profiles',
    handle: async ({ companyId }) => ({
      profiles: await listProfiles(companyId),
      ...(await readState(companyId)),
    }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/portal-profiles',
    failure: 'Failed to create portal profile',
    handle: async (call) => {
      const profile = await createProfile(authorOf(call), call.body);
      // The profile has to be stored first, as the push gets only its id. success speaks of the
      // profile and cloud_result of the push, so the two can differ.
      const cloud_result = await tamrixPushProfileToCloud(call.companyId, profile.id);
      return created({ success: true, profile, cloud_result });
    },
  },
  {
    method: 'PUT',
    path: '/api/tamrix/portal-profiles/:id',
    failure: 'Failed to update portal profile',
    handle: async (call) => {
      const profile = await changeProfile(authorOf(call), profileId(call), call.body);
      // Same order as on creation: the push must come after the change, or the host would get the
      // old profile.
      return { success: true, profile, cloud_result: await tamrixPushProfileToCloud(call.companyId, profile.id) };
    },
  },
  {
    method: 'POST',
    path: '/api/tamrix/portal-profiles/:id/rotate-token',
    failure: 'Failed to rotate share token',
    handle: async (call) => {
      const profile = await rotateToken(authorOf(call), profileId(call));
      // Awaited, so the push of the new token is over before the client gets the profile. What
      // came of it isn't part of this answer.
      await tamrixPushProfileToCloud(call.companyId, profile.id);
      return { success: true, profile };
    },
  },
  {
    method: 'DELETE',
    path: '/api/tamrix/portal-profiles/:id',
    failure: 'Failed to delete portal profile',
    handle: async (call) => {
      await deleteProfile(authorOf(call), profileId(call));
      return { success: true };
    },
  },
  {
    method: 'GET',
    path: '/api/tamrix/portal-profiles/:id/qr',
    failure: 'Could not generate QR code',
    // No JSON here: the drawn code is answered as a file, in the format the query names.
    handle: async (call) => answerFile(call, await drawQrCode(call.companyId, profileId(call), call.query.format)),
  },

  {
    method: 'GET',
    path: '/api/tamrix/sync/check',
    // Reports a number only; the import belongs to the pull route.
    handle: async ({ companyId }) => ({ success: true, pending_count: await countWaiting(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/tamrix/sync/push-invite',
    failure: 'Failed to push invite to cloud',
    handle: async ({ companyId, body }) => {
      // The catch covers the push alone, so whatever goes wrong in it becomes this one refusal,
      // while the one for an unknown user below keeps its own.
      const told = await pushInvitation(companyId, readId(body.portal_user_id) ?? 0).catch(() => {
        throw new Refusal(500, 'Failed to push invite to cloud');
      });
      // Nothing came back because there is no such user; a push the host turned down does give an
      // answer.
      if (!told) throw notFound(missingUser);
      const { ok, answer } = told;
      // A push that the host turned down is still answered, with success false and its error as
      // text. When ok is true, false is spread, which adds nothing.
      return { success: ok, cloud_result: answer, ...(!ok && { error: String(answer.error) }) };
    },
  },
  {
    method: 'POST',
    path: '/api/tamrix/sync/push-profiles',
    failure: 'Failed to push profiles',
    handle: async ({ companyId }) => {
      const { rows } = await query<{ id: number }>(
        'SELECT id FROM tamrix_portal_profiles WHERE company_id = $1 ORDER BY id',
        [companyId],
      );
      // One after the other, in order of id. If a push throws, the rest aren't pushed, but those
      // before it have been, and the next call starts from the first again.
      for (const { id } of rows) await tamrixPushProfileToCloud(companyId, id);
      // Without profiles the loop does nothing and pushed is 0.
      return { success: true, pushed: rows.length };
    },
  },
  {
    method: 'POST',
    path: '/api/tamrix/sync/pull',
    failure: 'Failed to fetch submissions from the portal',
    handle: async ({ companyId }) => ({ success: true, imported: await pullSubmissions(companyId) }),
  },
];
