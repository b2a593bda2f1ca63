// The year's reports for the accountant: made, sent and taken back.
import { isAdminOfCompany } from '../../../frame/server/access/guards.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { fewAtOnce } from '../../../frame/server/few-at-once.ts';
import { type CompanyCall, pathId, type Route } from '../../../frame/server/routes.ts';
import {
  listSends,
  preparePackage,
  readSendContext,
  revokeSend,
  type Sender,
  sendPackage,
  TAX_PACKAGE_MAX_TOTAL_BYTES,
} from './package-sends.ts';
import { buildTaxPackage } from './tax-package.ts';

/**
 * Made anew for each request, so a change of the user's rights counts from the next call on. An
 * empty user name becomes null, and the e-mail then names the company alone.
 */
const senderOf = async (call: CompanyCall): Promise<Sender> => ({
  companyId: call.companyId,
  actor: actorOf(call),
  name: call.user.username || null,
  mayOfferAccess: await isAdminOfCompany(call, call.companyId),
});

/** While the ledger is read, its state of the books is held on a connection. */
const fewBuilds = fewAtOnce(2, 'Two of your packages are being made already. Wait until one of them is done.');

export const packageRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/tax/package/build',
    writes: 'viewersToo',
    failure: 'Failed to build the tax package',
    // The limit is on the building. Delivering the finished file comes after it and takes up no
    // turn.
    handle: async (call) => answerFile(call, await fewBuilds(call, () => buildTaxPackage(call, call.body))),
  },
  {
    method: 'GET',
    path: '/api/tax/package/send-context',
    failure: 'Failed to load send options',
    handle: async (call) => readSendContext(await senderOf(call)),
  },
  {
    method: 'POST',
    path: '/api/tax/package/prepare',
    failure: 'Failed to prepare the message',
    // Mails nothing, but is a POST for a reason: offering access to the books can switch the relay
    // on and draw a code.
    handle: async (call) => preparePackage(await senderOf(call), call.body),
  },
  {
    method: 'POST',
    path: '/api/tax/package/send',
    failure: 'Failed to send the tax package',
    // Base64 takes a third more.
    bodyLimit: Math.ceil(TAX_PACKAGE_MAX_TOTAL_BYTES * 1.4),
    // The body may have 26,214,400 × 1.4 = 36,700,160 bytes. Full-size documents take 34,952,536
    // of them as Base64, which leaves some 1.7 million for the message and the JSON around it. The
    // size of the decoded documents is checked in sendPackage.
    handle: async (call) => sendPackage(await senderOf(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/tax/package/sends',
    failure: 'Failed to load send history',
    handle: async (call) => ({ sends: await listSends(await senderOf(call)) }),
  },
  {
    method: 'POST',
    path: '/api/tax/package/sends/:id/revoke',
    failure: 'Failed to revoke',
    // An id that doesn't exist and one of another company get the same answer.
    handle: async (call) => revokeSend(await senderOf(call), pathId(call, 'Send not found')),
  },
];
