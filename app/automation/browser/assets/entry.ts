// What fixed assets offer to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Each loader imports its module at the first call, so the list, the form and the schedule load
 * separately and only when needed.
 */
const list = () => import('./fixed-assets.ts');
const form = () => import('./asset-form.ts');
const schedule = () => import('./depreciation-schedule.ts');

/**
 * Views, modals and published functions all point to the same three loaders. For a record owned by
 * a fixed asset, the id of the asset opens its schedule.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'fixed-assets',
      contentId: 'fixedAssetsContent',
      title: 'Fixed Assets',
      icon: 'company',
      group: 'Accounting',
      load: list,
    },
  ],
  modals: [
    { id: 'addAssetModal', load: form },
    { id: 'depScheduleModal', load: schedule },
  ],
  published: [
    offer(list, 'loadFixedAssetsView'),
    offer(form, 'saveAsset', 'showAddAssetModal'),
    offer(schedule, 'generateDepSchedule', 'postDepreciation', 'viewDepreciationSchedule'),
  ],
  owners: { 'fixed asset': async (id) => (await schedule()).viewDepreciationSchedule(id) },
};
