// What the page offers of the tax center.
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';

/**
 * Registers the tax area with the frame: two views in the Accounting group, the modal that sends
 * the package, and the functions that the modules offer to the page by name. Each module stands
 * inside a function with a dynamic import, so it is asked for when that function runs and not when
 * this entry is read. The published names are plain strings beside the module that exports them,
 * so a renamed export needs its string changed here as well. The send module can come in through
 * the modal or through its published function; as one module it keeps one state for both.
 */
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
      // This loader imports at once, unlike the one above, which holds its import back until
      // companyIsKnown has resolved.
      load: () => import('./contractors/contractor-center.ts'),
    },
  ],
  modals: [{ id: 'taxPackageSendModal', load: () => import('./package/send-package.ts') }],
  published: [
    offer(() => import('./returns/tax-center.ts'), 'loadTaxCenter', 'showTaxTab'),
    offer(() => import('./returns/categories-tab.ts'), 'setTaxMapView'),
    offer(() => import('./returns/line-accounts.ts'), 'saveTaxLineMapping'),
    offer(() => import('./returns/dashboard-tab.ts'), 'loadTaxTbReadiness'),
    offer(
      () => import('./returns/return-files.ts'),
      'downloadReturnWorksheetCsv',
      'downloadTaxTrialBalance',
      'exportTXF',
      'getReturnWorksheetFile',
      'getTaxTrialBalanceFile',
      'openReturnWorksheet',
    ),
    offer(() => import('./package/package-tab.ts'), 'generateTaxPackage'),
    offer(() => import('./package/package-choice.ts'), 'getTaxPackageReportLabels', 'getTaxPackageSelection'),
    offer(() => import('./package/send-package.ts'), 'openTaxPackageSendModal'),
    offer(() => import('./package/send-history.ts'), 'loadTaxPackageSendHistory', 'revokeTaxPackageSend'),
    offer(
      () => import('./contractors/contractor-center.ts'),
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
    ),
  ],
};
