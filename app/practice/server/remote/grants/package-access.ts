// Access to the books that is offered together with a tax package.
import { setTimeout as delay } from 'node:timers/promises';
import { query, type Runner } from '../../../../frame/server/database.ts';
import type { AccountantAccess } from '../../../../tax-center/server/package/access-offer.ts';
import { getTailscaleIP } from '../identity.ts';
import { getRelayStatus, startRelayAgent } from '../relay/relay-agent.ts';
import { getRelayConfig, keepLineOpen, type RelayConfig, relayUrlOf, storeRelaySwitch } from '../relay/relay-config.ts';
import { createInvitation, endInvitations, generateInvitationCode } from './invitations.ts';

/**
 * Twelve pauses of 250 ms: the handoff waits about 3 seconds for the relay at most.
 */
const patience = { looks: 12, everyMs: 250 };

/** Whether accountants get through without a private network at this moment. Never rejects: the other way is still there. */
export async function ensureRelayForHandoff(
  enableIfOff: boolean,
): Promise<{ cfg: RelayConfig | null; relayReady: boolean; relayError: string | null }> {
  const isOn = async () => {
    const config = await getRelayConfig();
    return config?.enabled === true && config.is_home;
  };
  try {
    // Storing also makes this database the home, so a switch copied from another database is taken
    // over here. Without an address to dial it is left as it was.
    if (enableIfOff && !(await isOn()) && relayUrlOf(await getRelayConfig())) await storeRelaySwitch(true);
    if (enableIfOff && (await isOn())) {
      await startRelayAgent();
      // The agent returns before the relay has answered, so the connection is looked for at
      // intervals, the first time without a pause.
      for (let look = 0; look < patience.looks && !getRelayStatus().connected; look += 1) await delay(patience.everyMs);
    }
  } catch (error) {
    console.error('The relay could not be switched on:', (error as Error).message);
  }
  // Outside the try, yet it can't reject: a failed read gives null, and relayReady is then false.
  const cfg = await getRelayConfig();
  const { connected } = getRelayStatus();
  const relayReady = Boolean(cfg?.enabled && cfg.is_home && cfg.connection_id && connected);
  return { cfg, relayReady, relayError: cfg?.last_error ?? (connected ? null : 'not connected') };
}

async function findWaiting(
  client: Runner,
  companyId: number,
  email: string,
): Promise<{ id: number; invitation_code: string } | undefined> {
  const { rows } = await client.query<{ id: number; invitation_code: string }>(
    `SELECT id, invitation_code FROM accountant_invitations
     WHERE company_id = $1 AND accountant_email = $2 AND status = 'pending' AND expires_at > now()
       AND COALESCE(grant_kind, 'accountant') = 'accountant' ORDER BY created_at DESC, id DESC LIMIT 1`,
    [companyId, email.trim().toLowerCase()],
  );
  return rows[0];
}

export const packageAccess: AccountantAccess = {
  isRelayOn: async () => {
    const config = await getRelayConfig();
    return Boolean(config?.enabled && config.is_home);
  },

  async prepare(companyId, email) {
    const waiting = await findWaiting({ query }, companyId, email);
    // Has to come before the relay is tried, as the agent opens no line that rests. If the last
    // access ended at 10:00 and wanted_at was 9:00, the line rests; with wanted_at moved to 11:00
    // it doesn't.
    await keepLineOpen();
    const { cfg, relayReady } = await ensureRelayForHandoff(true);
    // Nothing is stored as an invitation yet. relayReady implies a cfg, hence the assertion;
    // without the relay the place is the private address, which may be null.
    return {
      code: waiting?.invitation_code ?? generateInvitationCode(),
      reusedInvitationId: waiting?.id ?? null,
      place: relayReady ? cfg!.connection_id : getTailscaleIP(),
      relayReady,
    };
  },

  async invite(client, actor, companyId, email, code) {
    // Looked up again, on the caller's client, since an invitation may have been made after
    // prepare. Its code then replaces the given one, so the caller must go on with the code
    // returned.
    const waiting = await findWaiting(client, companyId, email);
    if (waiting) return waiting.invitation_code;
    const invitation = { companyId, email, accessLevel: 'full', code } as const;
    return (await createInvitation(client, actor, invitation)).invitation_code;
  },

  async takeBack(companyId, code) {
    // Pending only: an invitation accepted in the meantime isn't ended by this.
    const { rows } = await query<{ id: number }>(
      `SELECT id FROM accountant_invitations WHERE company_id = $1 AND invitation_code = $2 AND status = 'pending'`,
      [companyId, code],
    );
    await endInvitations(
      { query },
      rows.map(({ id }) => id),
    );
  },
};
