/*
 * Ties the addresses under /api/boardroom to the functions that do the work, and holds next to no
 * logic itself. A handler takes the company or the author from the call, reads the id from the
 * path, and passes the body on unchecked for the called function to judge. Most answers are
 * wrapped under a name such as pack or revision, while the notices, the view log and a revoked
 * link go out as their functions return them. Publishing is handed as a callback to whatever makes
 * or reviews a revision, so this is where generating and sharing meet.
 */
import { type CfoCenterCall, forCfoCenter } from '../../../admin/server/cfo-access.ts';
import { boardroomSources } from '../../../cfo/server/report-sources.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { answerPaper } from '../../../frame/server/downloads.ts';
import { created, pathId } from '../../../frame/server/routes.ts';
import { publishRevision } from '../sharing/publishing.ts';
import { createShare, getViews, listShares, revokeShare, updateShare } from '../sharing/shares.ts';
import { getCatalog } from './catalog.ts';
import { generate, type PackContext, readEdition, refreshEdition } from './generate.ts';
import { updateCommentary, updateInsights } from './insights.ts';
import { listNotices, markNoticeRead } from './notices.ts';
import { deletePack } from './pack-removal.ts';
import { createPack, listPacks, missingPack, updatePack } from './packs.ts';
import { getPrintDocument, getRevision, listEditions } from './revisions.ts';

/**
 * What generating and refreshing need beyond the author: report sources bound to this very call,
 * and what is to happen once a revision exists.
 */
const contextOf = (call: CfoCenterCall): PackContext => {
  return { ...authorOf(call), sources: boardroomSources(call), onCreated: publishRevision };
};

/**
 * The id in the path is a pack, a revision or a link depending on the route, so each kind has its
 * own words for an id that leads nowhere.
 */
const packId = (call: CfoCenterCall) => pathId(call, missingPack);
const revisionId = (call: CfoCenterCall) => pathId(call, 'Revision not found');
const shareId = (call: CfoCenterCall) => pathId(call, 'Shared link not found');

export const packRoutes = forCfoCenter([
  {
    method: 'GET',
    path: '/api/boardroom/catalog',
    failure: 'Failed to load the report catalog',
    // The catalogue is asked for by user as well as by company, unlike the lists of packs and
    // notices.
    handle: ({ companyId, localUserId }) => getCatalog(companyId, localUserId),
  },
  {
    method: 'GET',
    path: '/api/boardroom/packs',
    failure: 'Failed to load the board packs',
    handle: async ({ companyId }) => ({ packs: await listPacks(companyId) }),
  },
  {
    method: 'POST',
    path: '/api/boardroom/packs',
    failure: 'Failed to create the board pack',
    handle: async (call) => created({ pack: await createPack(authorOf(call), call.body) }),
  },
  {
    method: 'PUT',
    path: '/api/boardroom/packs/:id',
    failure: 'Failed to save the board pack',
    handle: async (call) => ({ pack: await updatePack(authorOf(call), packId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/boardroom/packs/:id',
    failure: 'Failed to delete the board pack',
    // deletePack returns nothing, and throws if it can't delete; success is reported after its
    // transaction is through.
    handle: async (call) => {
      await deletePack(authorOf(call), packId(call));
      return { success: true };
    },
  },
  {
    method: 'POST',
    path: '/api/boardroom/packs/:id/generate',
    failure: 'Failed to generate the board pack',
    handle: async (call) => {
      // generate returns ids, and both records are then read back for the answer. Its revisionId
      // is renamed, as it would otherwise hide the helper of that name above. A repeated
      // request_key passes here too, and gets the revision of the first time.
      const { editionId, revisionId: madeId } = await generate(contextOf(call), packId(call), call.body);
      const { companyId } = call;
      return {
        edition: await readEdition(companyId, editionId),
        revision: await getRevision(companyId, madeId, { isNew: true }),
      };
    },
  },
  {
    method: 'GET',
    path: '/api/boardroom/packs/:id/editions',
    failure: 'Failed to load the editions',
    handle: async (call) => ({ editions: await listEditions(call.companyId, packId(call)) }),
  },
  {
    method: 'POST',
    path: '/api/boardroom/editions/:id/refresh',
    failure: 'Failed to refresh the edition',
    handle: async (call) => {
      // No helper for this one, since no other route takes the id of an edition.
      const id = pathId(call, 'Edition not found');
      return { revision: await refreshEdition(contextOf(call), id, call.body) };
    },
  },
  {
    method: 'GET',
    path: '/api/boardroom/revisions/:id',
    failure: 'Failed to load the revision',
    handle: async (call) => ({ revision: await getRevision(call.companyId, revisionId(call)) }),
  },
  {
    method: 'GET',
    path: '/api/boardroom/revisions/:id/print',
    failure: 'The print view could not be prepared.',
    // The document is complete before answerPaper gets the call, so a failure to prepare it comes
    // before any of the answer.
    handle: async (call) => answerPaper(call, await getPrintDocument(call.companyId, revisionId(call))),
  },
  {
    method: 'PUT',
    path: '/api/boardroom/revisions/:id/insights',
    failure: 'Failed to save the review',
    handle: async (call) => {
      // fieldsOf makes it possible to pick a field from a body of any shape; a missing one arrives
      // as undefined.
      const { insights } = fieldsOf(call.body);
      return { revision: await updateInsights(authorOf(call), revisionId(call), insights, publishRevision) };
    },
  },
  {
    method: 'PUT',
    path: '/api/boardroom/revisions/:id/commentary',
    failure: 'Failed to save the commentary',
    handle: async (call) => {
      const { commentary } = fieldsOf(call.body);
      return { revision: await updateCommentary(authorOf(call), revisionId(call), commentary, publishRevision) };
    },
  },
  {
    method: 'POST',
    path: '/api/boardroom/revisions/:id/share',
    failure: 'Failed to create the shared link',
    // The link starts from one revision, although it may follow later ones of the same edition or
    // pack.
    handle: async (call) => created({ share: await createShare(authorOf(call), revisionId(call), call.body) }),
  },
  {
    method: 'GET',
    path: '/api/boardroom/packs/:id/shares',
    failure: 'Failed to load the shared links',
    handle: async (call) => ({ shares: await listShares(call.companyId, packId(call)) }),
  },
  {
    method: 'PATCH',
    path: '/api/boardroom/shares/:id',
    failure: 'Failed to change the shared link',
    // Changes what the body mentions: { pin: null } takes the PIN off and keeps the link as it
    // was.
    handle: async (call) => ({ share: await updateShare(authorOf(call), shareId(call), call.body) }),
  },
  {
    method: 'DELETE',
    path: '/api/boardroom/shares/:id',
    failure: 'Failed to revoke the shared link',
    // The answer has pending set to true while the sharing service hasn't been told yet.
    handle: (call) => revokeShare(authorOf(call), shareId(call)),
  },
  {
    method: 'GET',
    path: '/api/boardroom/shares/:id/views',
    failure: 'Failed to load the view log',
    handle: (call) => getViews(call.companyId, shareId(call)),
  },
  {
    method: 'GET',
    path: '/api/boardroom/notices',
    failure: 'Failed to load the notices',
    handle: ({ companyId }) => listNotices(companyId),
  },
  {
    method: 'POST',
    path: '/api/boardroom/notices/:id/read',
    failure: 'Failed to dismiss the notice',
    // Passed on as it stands instead of through pathId, because 'all' is allowed here. The path
    // has an :id, so the parameter exists.
    handle: ({ companyId, params }) => markNoticeRead(companyId, params.id!),
  },
]);
