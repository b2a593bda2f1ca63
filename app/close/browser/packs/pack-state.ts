// The packs of the open company, as the tab and its dialogs know them.
import { announcement } from '../../../frame/browser/announcement.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import type { Catalog, Pack, Revision } from '../../common/packs.ts';

/** Reports, packs and templates are others in every company. */
export const known: { catalog: Catalog | null; packs: Pack[] } = { catalog: null, packs: [] };

onCompanyChanged(() => Object.assign(known, { catalog: null, packs: [] }));

/** Somebody has changed a pack, or made something of one. */
export const [packsChanged, onPacksChanged] = announcement();

/** A revision was edited while it may be on screen. */
export const [revisionChanged, onRevisionChanged] = announcement<[revision: Revision]>();

export async function readCatalog(): Promise<Catalog> {
  known.catalog ??= await request<Catalog>('GET', '/api/boardroom/catalog');
  return known.catalog;
}

export const packById = (id: number | string): Pack | undefined =>
  known.packs.find((pack) => String(pack.id) === String(id));

export async function readRevision(id: number): Promise<Revision> {
  return (await request<{ revision: Revision }>('GET', `/api/boardroom/revisions/${id}`)).revision;
}

/** What a report was called in the revision, if the catalogue doesn't know it any more. */
export function reportLabel(key: string, revision?: Pick<Revision, 'reports'>): string {
  if (key === '' || key === 'pack') return 'Whole pack';
  const reports = [...(known.catalog?.reports ?? []), ...(revision?.reports ?? [])];
  return reports.find((report) => report.key === key)?.label ?? 'Report no longer in the catalog';
}
