/*
 * Binds the addresses under /api/church/giving to the functions that keep the settings, publish
 * the page, read in gifts and settle who gave them. The handlers only unpack the call and shape
 * the answer; the work and its checks lie in the imported functions. Saving the settings of a live
 * page also sends the page out again, and a failure there comes back as a warning beside the saved
 * settings. Publishing and taking offline write their audit line after the work has succeeded, so
 * a refused attempt leaves none.
 */
import { authorOf, logAuditEvent } from '../../../frame/server/audit.ts';
import { pathId, type Route, readId } from '../../../frame/server/routes.ts';
import { getCompanyStripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';
import type { GivingSettings } from '../../common/online-giving.ts';
import { ensureChurchFunds, loadChurchFunds } from '../church/funds.ts';
import { getGivingConfig, givingPublicUrl, publicConfig, saveGivingConfig } from './giving-config.ts';
import { drawGivingCode, publishGivingPage } from './giving-page.ts';
import { syncOnlineGiving } from './giving-sync.ts';
import { assignDonor, keepDonor, readGivingStats, readOnlineGifts } from './online-gifts.ts';
import { cancelRecurringGift, readRecurringGifts } from './recurring.ts';

/**
 * ensureChurchFunds has to run before the funds are loaded, so that the list includes whatever it
 * puts in place. Unlike the published page, the list also holds inactive funds and those not
 * turned on for online giving, since this is where they are managed.
 */
async function readSettings(companyId: number): Promise<GivingSettings> {
  await ensureChurchFunds(companyId);
  const config = await getGivingConfig(companyId);
  const funds = await loadChurchFunds(companyId);
  return {
    config: publicConfig(config),
    public_url: givingPublicUrl(config),
    stripe_connected: (await getCompanyStripeGateway(companyId)) !== null,
    funds: funds.map(({ id, name, is_active, online_enabled, donor_restriction_id }) => ({
      id,
      name,
      is_active,
      online_enabled,
      restricted: donor_restriction_id !== null,
    })),
    stats: await readGivingStats(companyId),
  };
}

/** The settings are saved, whatever becomes of the page. */
async function republish(companyId: number): Promise<string | undefined> {
  // Catches every failure and answers it as text; undefined means the page went out. An error
  // thrown from here would make the saved settings look lost.
  try {
    await publishGivingPage(companyId, true);
  } catch (error) {
    return `Saved, but the live page still shows the earlier settings: ${(error as Error).message}`;
  }
}

/** What the public sees and where its money goes is not for everybody. */
const roles = ['manager'];

export const givingRoutes: Route[] = [
  { method: 'GET', path: '/api/church/giving', handle: ({ companyId }) => readSettings(companyId) },
  {
    method: 'PUT',
    path: '/api/church/giving',
    roles,
    handle: async ({ companyId, body }) => {
      const saved = await saveGivingConfig(companyId, body);
      // A page that is offline stays offline: saving alone never publishes it.
      const warning = saved.is_live ? await republish(companyId) : undefined;
      // Read again because publishing writes to the same row after the save.
      const config = await getGivingConfig(companyId);
      // Without a warning the spread adds nothing, so the key is absent from the answer rather
      // than empty.
      return { config: publicConfig(config), public_url: givingPublicUrl(config), ...(warning && { warning }) };
    },
  },
  {
    method: 'POST',
    path: '/api/church/giving/publish',
    roles,
    handle: async (call) => {
      const { companyId, actor } = authorOf(call);
      const page = await publishGivingPage(companyId, true);
      const summary = `Online giving page published (${page.funds} funds, ${page.links_created} new payment links)`;
      await logAuditEvent(companyId, actor.id, 'giving_page', null, 'update', { summary }, actor.ip);
      return { success: true, ...page };
    },
  },
  {
    method: 'POST',
    path: '/api/church/giving/unpublish',
    roles,
    handle: async (call) => {
      const { companyId, actor } = authorOf(call);
      await publishGivingPage(companyId, false);
      const summary = 'Online giving page taken offline';
      await logAuditEvent(companyId, actor.id, 'giving_page', null, 'update', { summary }, actor.ip);
      return { success: true };
    },
  },
  { method: 'GET', path: '/api/church/giving/qr', handle: ({ companyId }) => drawGivingCode(companyId) },
  { method: 'POST', path: '/api/church/giving/sync', handle: (call) => syncOnlineGiving(authorOf(call)) },
  {
    method: 'GET',
    path: '/api/church/giving/gifts',
    // Only the exact text 'true' narrows the list to gifts awaiting review; any other value, or
    // none, lists them all.
    handle: ({ companyId, query }) => readOnlineGifts(companyId, query.needs_review === 'true'),
  },
  {
    method: 'POST',
    path: '/api/church/giving/gifts/:id/assign-donor',
    // The body may be missing or hold anything, so donor_id stays unknown until readId has looked
    // at it.
    handle: (call) =>
      assignDonor(
        authorOf(call),
        pathId(call, 'Gift not found'),
        readId((call.body as { donor_id?: unknown })?.donor_id),
      ),
  },
  {
    method: 'POST',
    path: '/api/church/giving/gifts/:id/keep-donor',
    handle: (call) => keepDonor(call.companyId, pathId(call, 'Gift not found')),
  },
  { method: 'GET', path: '/api/church/giving/recurring', handle: ({ companyId }) => readRecurringGifts(companyId) },
  {
    method: 'POST',
    path: '/api/church/giving/recurring/:id/cancel',
    roles,
    // The id goes on as the text from the path, not through pathId as with the gift routes.
    handle: (call) => cancelRecurringGift(authorOf(call), call.params.id!),
  },
];
