// What the page offers of the tax center.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'tax-center',
      contentId: 'taxCenterContent',
      title: 'Tax Center',
      icon: 'tax',
      group: 'Accounting',
      load: () => import('./returns/tax-center.ts'),
    },
  ],
  modals: [{ id: 'taxPackageSendModal', load: () => import('./package/send-package.ts') }],
  published: [
    { names: ['loadTaxCenter', 'showTaxTab'], load: () => import('./returns/tax-center.ts') },
    { names: ['setTaxMapView'], load: () => import('./returns/categories-tab.ts') },
    { names: ['saveTaxLineMapping'], load: () => import('./returns/line-accounts.ts') },
    { names: ['loadTaxTbReadiness'], load: () => import('./returns/dashboard-tab.ts') },
    {
      names: [
        'downloadReturnWorksheetCsv',
        'downloadTaxTrialBalance',
        'exportTXF',
        'getReturnWorksheetFile',
        'getTaxTrialBalanceFile',
        'openReturnWorksheet',
      ],
      load: () => import('./returns/return-files.ts'),
    },
    {
      names: ['generateTaxPackage', 'getTaxPackageReportLabels', 'getTaxPackageSelection'],
      load: () => import('./package/package-tab.ts'),
    },
    { names: ['openTaxPackageSendModal'], load: () => import('./package/send-package.ts') },
    { names: ['loadTaxPackageSendHistory', 'revokeTaxPackageSend'], load: () => import('./package/send-history.ts') },
  ],
};
