// The settings block from which accounts for a kind of business are added: by questions, from a template, or from a pasted chart.
import { draw, html } from '../../../frame/browser/draw.ts';
import { openImportChartModal } from './chart-import.ts';
import { loadSetupWizardPage } from './setup-status.ts';
import { openAccountingFlowWizard, viewSavedPlan } from './setup-wizard.ts';
import { openUseCaseTemplates } from './use-case-templates.ts';

/** No label: a button is called by its own words. */
const row = (title: string, text: string, buttonText: string, run: () => unknown) =>
  html`<div class="setting"><span><strong>${title}</strong><p>${text}</p></span>
    <button type="button" class="btn" @click=${run}>${buttonText}</button></div>`;

export function showSetupPage(container: HTMLElement): void {
  draw(
    container,
    html`${row(
      'Answer a few questions',
      'You get a plan for your books: which accounts you need, and how to work with invoices and bills.',
      'Run the wizard',
      openAccountingFlowWizard,
    )}
    <div class="setting"><span id="savedPlanStatus"></span>
      <button type="button" class="btn" id="viewSavedPlanBtn" disabled @click=${viewSavedPlan}>View plan</button></div>
    ${row('Take a template', 'Accounts as firms of your kind use them.', 'Browse templates', openUseCaseTemplates)}
    ${row(
      'Bring your own chart',
      'Copy the list of accounts from a spreadsheet or another program.',
      'Paste accounts',
      openImportChartModal,
    )}`,
  );
  loadSetupWizardPage();
}
