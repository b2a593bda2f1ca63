// What papers, templates and the texts of documents offer to the page.
import { type AreaEntry, offer, type SettingsEntry } from '../../frame/browser/entries.ts';
import { getEnvelopeLayoutIn, isEnvelopeModeOn } from '../common/paper/envelope.ts';
import { envelopeAddressHtml, envelopeFoldMarksHtml, envelopePrintCss } from '../common/paper/envelope-page.ts';
import {
  collectCustomFieldValues,
  loadInvoiceTemplateFields,
  loadInvoiceTemplates,
  onInvoiceTemplateChange,
  populateTemplateDropdown,
  renderCustomFieldInputs,
} from './templates/templates.ts';

/**
 * Declares what this area gives the page: modals, functions to call and blocks of settings. Most
 * entries hold a function around a dynamic import, so a module such as the currency converter is
 * loaded only when one of them is called, and later imports get the same instance with its state.
 * The template and envelope functions are imported statically instead and are there as soon as
 * this module has run. `block` merely shapes a settings entry from a section, a title and a
 * function that fills the container it is given.
 */
const block = (section: string, title: string, show: SettingsEntry['show']): SettingsEntry => ({
  section,
  title,
  show,
});

/**
 * A feature can stand in several lists: the currency converter is a modal, offers three functions
 * and fills a settings block, all from one module. The names given to `offer` are plain strings,
 * so renaming a function in its module means changing it here too. In `publishedAtOnce` the key is
 * the imported name itself, and whatever is added there has to be imported at the top, which loads
 * its module together with this one. Blocks may share a section, as the four under
 * 'invoice-branding' do.
 */
export const entry: AreaEntry = {
  modals: [
    { id: 'currencyConverterModal', load: () => import('./currency-converter.ts') },
    { id: 'templateEditorModal', load: () => import('./templates/template-editor.ts') },
    { id: 'templateFieldModal', load: () => import('./templates/template-settings.ts') },
  ],
  published: [
    offer(
      () => import('./currency-converter.ts'),
      'convertCurrency',
      'openCurrencyConverter',
      'refreshAllExchangeRates',
    ),
    offer(() => import('./email-dialog.ts'), 'showEmailSendDialog'),
    offer(() => import('./paper/branding-settings.ts'), 'handleLogoUpload', 'removeCompanyLogo', 'saveInvoiceBranding'),
    offer(() => import('./paper/payment-block-settings.ts'), 'loadInvoicePaymentBlock', 'saveInvoicePaymentBlock'),
    offer(() => import('./paper/envelope-print.ts'), 'printEnvelopeAlignmentTest', 'toggleEnvelopeOptions'),
    offer(
      () => import('./paper/email-template-settings.ts'),
      'loadEmailTemplateEditor',
      'loadEmailTemplates',
      'resetEmailTemplate',
      'saveEmailSignature',
      'saveEmailTemplate',
    ),
    offer(
      () => import('./templates/template-settings.ts'),
      'closeCustomFieldModal',
      'deleteCustomField',
      'deleteInvoiceTemplate',
      'initInvoiceTemplatesSettings',
      'openTemplateEditor',
      'saveCustomField',
      'setTemplateDefault',
      'toggleCustomFieldActive',
    ),
    offer(() => import('./templates/template-editor.ts'), 'closeTemplateEditor', 'saveInvoiceTemplate'),
  ],
  publishedAtOnce: {
    collectCustomFieldValues,
    envelopeAddressHtml,
    envelopeFoldMarksHtml,
    envelopePrintCss,
    getEnvelopeLayoutIn,
    isEnvelopeModeOn,
    loadInvoiceTemplateFields,
    loadInvoiceTemplates,
    onInvoiceTemplateChange,
    populateTemplateDropdown,
    renderCustomFieldInputs,
  },
  settings: [
    block('preferences', 'Currencies', async (container) =>
      (await import('./currency-converter.ts')).showCurrencySettings(container),
    ),
    block('invoice-branding', 'Look of your documents', async (container) =>
      (await import('./paper/branding-settings.ts')).showBranding(container),
    ),
    block('invoice-branding', 'Other ways to pay', async (container) =>
      (await import('./paper/payment-block-settings.ts')).showPaymentBlock(container),
    ),
    block('invoice-branding', 'Templates', async (container) =>
      (await import('./templates/template-settings.ts')).showTemplates(container),
    ),
    block('invoice-branding', 'Fields of your own', async (container) =>
      (await import('./templates/template-settings.ts')).showTemplateFields(container),
    ),
    block('email-templates', 'Texts of e-mails', async (container) =>
      (await import('./paper/email-template-settings.ts')).showEmailTemplates(container),
    ),
    block('email-templates', 'Below every e-mail', async (container) =>
      (await import('./paper/email-template-settings.ts')).showEmailSignature(container),
    ),
  ],
};
