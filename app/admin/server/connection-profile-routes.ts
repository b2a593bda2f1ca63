// A user's own connection profiles.
import { fieldsOf, hasLength, validatePort } from '../../frame/common/field-rules.ts';
import { isInstallationAdminRequest, requireLocalPerson } from '../../frame/server/access/guards.ts';
import { badRequest, forbidden } from '../../frame/server/refusal.ts';
import { created, pathId, type Route, type SignedInCall } from '../../frame/server/routes.ts';
import { isDemoMode } from '../../frame/server/settings.ts';
import {
  changeProfile,
  createProfile,
  deleteProfile,
  listProfiles,
  markProfileUsed,
  type ProfileSettings,
  testConnection,
} from './connection-profiles.ts';

/**
 * Password belongs to this list for creating and testing. The update route names its own fields
 * without it, because there an empty password has a meaning.
 */
const connectionFields = ['host', 'databaseName', 'username', 'password'];

/**
 * Apart from the connection test, each handler hands call.user.id to the profile functions. Their
 * queries match on the user as well as the profile, so someone else's id ends in the same 404 as
 * an unknown one.
 */
export const connectionProfileRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/connection-profiles',
    access: 'signedIn',
    failure: 'Failed to fetch connection profiles',
    handle: async (call) => ({ profiles: await listProfiles(call.user.id) }),
  },
  {
    method: 'POST',
    path: '/api/connection-profiles',
    access: 'signedIn',
    failure: 'Failed to create connection profile',
    handle: async (call) => {
      requireLocalPerson(call);
      const profile = await createProfile(call.user.id, readProfile(call, ['profileName', ...connectionFields]));
      return created({ message: 'Connection profile created successfully', profile });
    },
  },
  {
    method: 'POST',
    path: '/api/connection-profiles/test',
    access: 'signedIn',
    failure: 'Failed to test connection',
    handle: async (call) => {
      requireLocalPerson(call);
      // Its visitors are strangers, who could search the demo's own network this way.
      if (isDemoMode()) throw forbidden('Connections can not be tested in the online demo.');
      // The settings come from the body and not from a stored profile: of a stored password only
      // the hash exists, which can't open a connection. The profile name isn't required and
      // becomes '', which testConnection doesn't read.
      const settings = readProfile(call, connectionFields);
      const version = await testConnection(settings, isInstallationAdminRequest(call));
      return { success: true, connected: true, message: 'Connection successful', version };
    },
  },
  {
    method: 'PUT',
    path: '/api/connection-profiles/:id',
    access: 'signedIn',
    failure: 'Failed to update connection profile',
    handle: async (call) => {
      requireLocalPerson(call);
      // A missing password becomes '' here, and changeProfile then keeps the stored hash. The
      // other settings are replaced as a whole: leaving out sslEnabled turns it on, and leaving
      // out isDefault takes the default mark away.
      const settings = readProfile(call, ['profileName', 'host', 'databaseName', 'username']);
      const profile = await changeProfile(call.user.id, profileId(call), settings);
      return { message: 'Connection profile updated successfully', profile };
    },
  },
  {
    method: 'DELETE',
    path: '/api/connection-profiles/:id',
    access: 'signedIn',
    failure: 'Failed to delete connection profile',
    handle: async (call) => {
      requireLocalPerson(call);
      await deleteProfile(call.user.id, profileId(call));
      return { message: 'Connection profile deleted successfully' };
    },
  },
  {
    method: 'POST',
    path: '/api/connection-profiles/:id/use',
    access: 'signedIn',
    failure: 'Failed to update profile usage',
    handle: async (call) => {
      requireLocalPerson(call);
      await markProfileUsed(call.user.id, profileId(call));
      return { message: 'Profile usage updated' };
    },
  },
];

/**
 * Required texts are checked before the port. The message names the whole required list, not just
 * what is absent: creating with only { profileName: 'Half' } answers 400 and lists all five
 * fields.
 */
function readProfile(call: SignedInCall, required: string[]): ProfileSettings {
  const fields = fieldsOf(call.body);
  if (required.some((field) => !hasLength(fields[field], 1, 1000)))
    throw badRequest(`Missing required fields: ${required.join(', ')}`);
  if (!validatePort(fields.port)) throw badRequest('The port must be from 1 to 65535');
  // Defaults are filled in here, so an omitted port becomes 5432. Only a literal false switches
  // TLS off, and only a literal true makes the profile the default.
  return {
    profileName: String(fields.profileName ?? ''),
    host: String(fields.host),
    port: Number(fields.port || 5432),
    databaseName: String(fields.databaseName),
    username: String(fields.username),
    password: String(fields.password ?? ''),
    sslEnabled: fields.sslEnabled !== false,
    isDefault: fields.isDefault === true,
  };
}

/**
 * The message is the same as in foundProfile, which refuses ids without a matching row.
 */
function profileId(call: SignedInCall): number {
  return pathId(call, 'Connection profile not found');
}
