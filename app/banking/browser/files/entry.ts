// What importing statements offers to the page.
import { type AreaEntry, offer } from '../../../frame/browser/entries.ts';

/**
 * Describes to the page the views, dialogs and functions for importing statements, each with the
 * loader of its module. The dynamic imports fetch a module when its loader is first called; later
 * calls get the same instance, with its state.
 */
const imports = () => import('./bank-import.ts');
const uploadForm = () => import('./upload-form.ts');
const review = () => import('./statement-review.ts');
const bucket = () => import('./statement-bucket.ts');

/**
 * The view and dialog names have to equal those with which the modules mount themselves, such as
 * 'statementBucketModal'.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'bankimport',
      contentId: 'bankImportContent',
      title: 'Bank Import',
      icon: 'upload',
      group: 'Banking',
      load: imports,
    },
    {
      view: 'statement-review',
      contentId: 'statementReviewContent',
      title: 'Statement',
      icon: 'bank',
      load: review,
    },
  ],
  modals: [
    { id: 'bankImportModal', load: uploadForm },
    { id: 'statementBucketModal', load: bucket },
  ],
  published: [
    offer(imports, 'deleteMappingRule', 'loadImportHistory', 'loadMappingRules', 'rollbackBankImport'),
    offer(uploadForm, 'openBankImportModal', 'populateBankAccounts', 'uploadBankFile'),
    offer(review, 'showTransactionPreview'),
    offer(bucket, 'openStatementBucket', 'setPdfTheme'),
  ],
};
