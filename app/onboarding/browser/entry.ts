// What newcomers find: the question how they would like to work, a plain home, and the setup of their books.

import { supportServiceIsKnown, supportServiceUrl } from '../../frame/browser/branding.ts';
import { type AreaEntry, offer } from '../../frame/browser/entries.ts';
import { aboutNewCompanies, chooseHomeScreen, fill } from '../../frame/browser/places.ts';
import { state } from '../../frame/browser/state.ts';
import { assistedMigration } from '../../imports/browser/places.ts';
import { EzMode, resumeMode } from './home/ez-mode.ts';
import { showSwitchSetting } from './home/switch-setting.ts';
import { detailsTemplate, toggleWizardDetails } from './setup/company-details.ts';

/**
 * These loaders fetch their module when they are called, not when this entry is read. A loader is
 * named here if its module is wanted in more than one place or to keep the lists below short;
 * repeated calls get the same module, as import() loads it once, so its state is shared between a
 * dialog and the functions offered from it.
 */
const wizard = () => import('./setup/setup-wizard.ts');
const templates = () => import('./setup/use-case-templates.ts');
const chartImport = () => import('./setup/chart-import.ts');
const panel = () => import('./migration/panel.ts');
const setupPage = () => import('./setup/setup-page.ts');

/**
 * Declares what this area adds to the application. The names given to offer() are strings, so
 * renaming an export in one of those modules means changing it here too. EzMode, the switch
 * setting and the company details are imported at the top instead, because they are handed over as
 * values and can't wait for a loader.
 */
export const entry: AreaEntry = {
  views: [
    {
      view: 'ez-home',
      contentId: 'ezHomeContent',
      title: 'EzMode',
      icon: 'home',
      isHome: true,
      // Only the screen itself is loaded on demand; the EzMode object that the hooks below use is
      // already there.
      load: () => import('./home/ez-home.ts'),
    },
  ],
  modals: [
    { id: 'accountingFlowWizardModal', load: wizard },
    { id: 'useCaseTemplatesModal', load: templates },
    { id: 'templatePreviewModal', load: templates },
    { id: 'importChartModal', load: chartImport },
  ],
  published: [
    offer(
      wizard,
      'acceptWizardPlan',
      'addWizardSuggestedAccounts',
      'displayWizardResults',
      'openAccountingFlowWizard',
      'rewriteWizardPlan',
      'updateWizardUI',
      'viewSavedPlan',
      'wizardNextStep',
    ),
    offer(
      templates,
      'applySelectedTemplate',
      'displayTemplatePreview',
      'displayTemplatesGrid',
      'openUseCaseTemplates',
      'previewTemplate',
    ),
    offer(chartImport, 'addImportedAccounts', 'openImportChartModal'),
    offer(() => import('./setup/setup-status.ts'), 'loadSetupWizardPage'),
    offer(panel, 'loadWhiteGloveJob', 'loadWhiteGloveTieout', 'renderWhiteGlove'),
    offer(() => import('./migration/steps.ts'), 'wgGoStep'),
    offer(() => import('./migration/intake-step.ts'), 'wgSaveIntake'),
    offer(
      () => import('./migration/files-step.ts'),
      'wgDeleteFile',
      'wgDrop',
      'wgFileChosen',
      'wgGuideMove',
      'wgPickFile',
      'wgStartGuide',
      'wgToggleHelp',
    ),
    offer(() => import('./migration/access-step.ts'), 'wgExtendAccess', 'wgGrantAccess', 'wgRevokeAccess'),
    offer(() => import('./migration/handover-step.ts'), 'wgSubmit'),
    offer(() => import('./migration/thread.ts'), 'loadWhiteGloveThread', 'wgSendMessage'),
  ],
  publishedAtOnce: { EzMode, toggleWizardDetails },
  settings: [
    {
      section: 'my-preferences',
      title: 'EzMode',
      // A function rather than a value, so the role is read when the question is asked and not
      // while this module loads, when the state may not be filled yet.
      isOffered: () => state.role !== 'contractor',
      show: showSwitchSetting,
    },
    {
      section: 'setup-assistant',
      title: 'Accounts for your business',
      onlyWrites: true,
      // The page's code is fetched when the section is shown, and the container is passed on to
      // it.
      show: async (container) => (await setupPage()).showSetupPage(container),
    },
  ],
  fills: [
    fill(chooseHomeScreen, EzMode.maybeShowChooser),
    fill(aboutNewCompanies, detailsTemplate),
    fill(assistedMigration, {
      title: 'Have your books moved by our team',
      text: 'We bring everything over and prove each balance against your old reports. No charge.',
      // Nobody would hear of the job otherwise.
      isOffered: async () => {
        // Has to come before the next line: the address is read synchronously, and null there
        // means that the offer stays hidden. Asked too early, it could hide an offer that should
        // be seen.
        await supportServiceIsKnown();
        return supportServiceUrl() !== null;
      },
      // Goes through the same loader as the published functions of the panel, so both work on one
      // copy of that module.
      show: async () => (await panel()).loadWhiteGloveJob(),
    }),
  ],
  onLoad: resumeMode,
  onCompanyOpened: EzMode.refreshSwitch,
};
