// What the page offers of the tax center.
import type { AreaEntry } from '../../frame/browser/entries.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';

export const entry: AreaEntry = {
  views: [
    {
      view: 'tax-center',
      contentId: 'taxCenterContent',
      title: 'Tax Center',
      icon: 'tax',
      group: 'Accounting',
      // It warns of other fiscal years than the calendar's.
      load: () => companyIsKnown().then(() => import('./returns/tax-center.ts')),
    },
    {
      view: '1099-center',
      contentId: 'contractorCenterContent',
      title: '1099 Center',
      icon: 'people',
      group: 'Accounting',
      load: () => import('./contractors/contractor-center.ts'),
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
    { names: ['generateTaxPackage'], load: () => import('./package/package-tab.ts') },
    {
      names: ['getTaxPackageReportLabels', 'getTaxPackageSelection'],
      load: () => import('./package/package-choice.ts'),
    },
    { names: ['openTaxPackageSendModal'], load: () => import('./package/send-package.ts') },
    { names: ['loadTaxPackageSendHistory', 'revokeTaxPackageSend'], load: () => import('./package/send-history.ts') },
    {
      names: [
        'generate1099ForAll',
        'generate1099ForVendor',
        'getDraftPdf',
        'getFiledPdf',
        'load1099Center',
        'load1099Dashboard',
        'load1099GeneratedForms',
        'load1099PayerSettings',
        'load1099VendorSetup',
        'refreshAllIrsStatus',
        'registerTaxBanditsBusiness',
        'save1099PayerSettings',
        'saveTaxBanditsSettings',
        'saveVendor1099',
        'saveVendorSamePerson',
        'show1099Tab',
        'submitAllToTaxBandits',
        'testTaxBanditsConnection',
        'transmitToIRS',
      ],
      load: () => import('./contractors/contractor-center.ts'),
    },
  ],
};
