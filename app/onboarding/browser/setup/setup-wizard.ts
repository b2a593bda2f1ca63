// The setup assistant: two pages of questions, then a plan whose accounts can be added at once.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { addStyles, type Content, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field, readForm } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { isAborted, request } from '../../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../../frame/browser/state.ts';
import { businessTypes, type Plan, type SuggestedAccount, type TypicalProduct } from '../../common/plan.ts';
import { type AcceptedPlan, acceptedPlan, isForOtherBooks, keepPlan } from './accepted-plan.ts';
import { createSuggested } from './account-creation.ts';
import styles from './setup.css' with { type: 'text' };
import { loadSetupWizardPage } from './setup-status.ts';

addStyles(styles);

const modalId = 'accountingFlowWizardModal';
const yesOrNo = { yes: 'Yes', no: 'No' };
const steps = ['Your business', 'How you work', 'Your plan'];

/**
 * The empty first option stands for "not answered", which wizardNextStep checks for the kind of
 * business. The name is the key under which the answer is sent.
 */
const question = (id: string, name: string, text: string, options: Readonly<Record<string, string>>): Content =>
  html`<label class="field"><span>${text}</span><select class="form-select" id=${id} name=${name}>
    <option value="">Please choose</option>${Object.entries(options).map(([value, label]) => html`<option value=${value}>${label}</option>`)}
  </select></label>`;

/** Whoever finds none of the others has read the whole list by then. */
const { general, ...trades } = businessTypes;

/**
 * The three pages are in the document from the start, and goTo shows one of them. The answers
 * therefore survive going back and forth, as they stay in the form.
 */
const modal = mountModal({
  id: modalId,
  title: 'Set up your books',
  size: 'medium',
  body: html`<ol class="steps" id="wizardStepIndicator"></ol>
    <form id="wizardAnswers" data-unguarded>
      <div id="wizardStep1" class="stack">
        ${question('wizardBusinessType', 'business_type', 'What kind of business is it?', { ...trades, general })}
        <label class="field"><span>What do you do, in a sentence or two?</span>
          <textarea class="form-textarea" id="wizardBusinessDescription" name="business_description" rows="3" maxlength="2000"></textarea></label>
        <div class="form-grid">${question('wizardSendsInvoices', 'sends_invoices', 'Do customers get invoices?', yesOrNo)}
          ${question('wizardReceivesBills', 'receives_bills', 'Do you get bills to pay later?', yesOrNo)}</div>
      </div>
      <div id="wizardStep2" class="form-grid">
        ${question('wizardTracksInventory', 'tracks_inventory', 'Do you keep goods in stock?', yesOrNo)}
        ${question('wizardHasEmployees', 'has_employees', 'Do you have employees?', yesOrNo)}
        ${question('wizardJobCosting', 'job_costing', 'Do you want to know what each job earns?', yesOrNo)}
        ${question('wizardCollectsSalesTax', 'collects_sales_tax', 'Do you charge sales tax?', yesOrNo)}
        ${question('wizardHasDebt', 'has_debt', 'Are there loans or credit cards?', yesOrNo)}
        ${question('wizardMultipleBanks', 'multiple_bank_accounts', 'More than one bank account?', yesOrNo)}
        ${question('wizardAccountingMethod', 'accounting_method', 'When does a sale count?', {
          cash: 'When it is paid (cash)',
          accrual: 'When it is invoiced (accrual)',
          unsure: "I don't know",
        })}
      </div>
    </form>
    <div id="wizardStep3">
      <div id="wizardLoading" class="splash" role="status"><div class="spinner"></div><span>Working out your plan…</span></div>
      <div id="wizardResults" class="stack"></div>
    </div>`,
  footer: html`<button type="button" class="btn btn-quiet" id="wizardPrevBtn" @click=${goBack}>${icon('back')}Back</button>
    <button type="button" class="btn btn-quiet" id="wizardRewriteBtn" @click=${rewriteWizardPlan}>Change my answers</button>
    <span class="spacer"></span>
    <button type="button" class="btn" id="wizardAcceptBtn" @click=${acceptWizardPlan}>Keep this plan</button>
    <button type="button" class="btn btn-primary" id="wizardNextBtn" @click=${wizardNextStep}>Next</button>
    <button type="button" class="btn" id="wizardDoneBtn" data-close>Done</button>`,
  // An accepted plan handed to openModal is shown as it is. Without one, the questions begin anew.
  onOpen: (accepted?: AcceptedPlan) => (accepted ? showAccepted(accepted) : startAnew()),
});
/**
 * Can be found only once the modal is mounted, so this must stay below mountModal.
 */
const answersForm = document.getElementById('wizardAnswers') as HTMLFormElement;

let wizardCurrentStep = 1;
/**
 * The plan on display, and the one that acceptWizardPlan keeps. Null while there is none.
 */
let wizardRecommendations: Plan | null = null;
// keepPlan writes the open company onto the plan. A plan left over from the company before would
// be kept under the wrong name.
onCompanyChanged(() => {
  wizardRecommendations = null;
});

export async function openAccountingFlowWizard(): Promise<boolean> {
  if (isModalOpen('useCaseTemplatesModal')) await closeModal('useCaseTemplatesModal');
  return openModal(modalId);
}

function startAnew(): void {
  wizardRecommendations = null;
  answersForm.reset();
  goTo(1);
}

/**
 * The step isn't checked here, so callers have to stay between 1 and 3. The footer sees to that:
 * Back is hidden on page 1 and Next on page 3.
 */
function goTo(step: number): void {
  wizardCurrentStep = step;
  updateWizardUI();
}

const show = (id: string, isShown: boolean) => document.getElementById(id)!.classList.toggle('hidden', !isShown);

/**
 * On step 2, for example, the first sign is a tick, the second is marked as current and the third
 * shows its number, with Back and Next in the footer. On step 3 Back alone is left until
 * displayWizardResults brings the buttons for the plan.
 */
export function updateWizardUI(): void {
  draw(
    document.getElementById('wizardStepIndicator')!,
    steps.map((title, index) => {
      const [step, current] = [index + 1, wizardCurrentStep];
      const place = step < current ? 'completed done' : step === current ? 'active current' : '';
      return html`<li class="wizard-step ${place}" aria-current=${step === current ? 'step' : nothing}>
        <span class="step-sign">${step < current ? icon('done') : step}</span><span>${title}</span></li>`;
    }),
  );
  for (const step of [1, 2, 3]) show(`wizardStep${step}`, step === wizardCurrentStep);
  showButtons({ wizardPrevBtn: wizardCurrentStep > 1, wizardNextBtn: wizardCurrentStep < 3 });
}

/** All others are hidden. */
function showButtons(shown: Record<string, boolean>): void {
  // The whole footer is set with each call, so the last call wins. A button that isn't named gives
  // undefined, which is not true, and is hidden. Every button in the footer needs an id for this.
  for (const { id } of modal.querySelectorAll('.modal-footer > button')) show(id, shown[id] === true);
}

function goBack(): void {
  // The answer that is still on its way belongs to nobody then.
  askFor(modal);
  goTo(wizardCurrentStep - 1);
}

/**
 * On page 1 this only checks that a kind of business was chosen. On page 2 it sends the answers.
 * No other question has to be answered.
 */
export async function wizardNextStep(): Promise<void> {
  if (wizardCurrentStep === 1) {
    if (field('wizardBusinessType').value === '') {
      showNotice('Please select your business type', 'warning');
      field('wizardBusinessType').focus();
    } else goTo(2);
    return;
  }
  // The page is switched before the request, so the wait is visible. The results are hidden
  // because they may still hold an earlier plan.
  goTo(3);
  show('wizardLoading', true);
  show('wizardResults', false);
  // The description is free text and travels beside the answers, not among them.
  const { business_description, ...answers } = readForm(answersForm);
  const asking = askFor(modal);
  try {
    const sent = request('POST', '/api/accounting-flow-wizard', { answers, business_description });
    const answer = await asking.answer(sent);
    // No answer comes through if the modal was asked for something newer meanwhile, as goBack
    // does. Drawing it then would put a plan under the questions.
    if (answer) displayWizardResults(answer.recommendations);
  } catch (error) {
    if (isAborted(error)) return;
    showNotice(`Error: ${(error as Error).message || 'Failed to get recommendations'}`, 'error');
    // Back to the second page, where the answers are still in the form and Next sends them again.
    goTo(2);
  }
}

/**
 * Serves a fresh plan as well as a stored one. With madeFor the plan belongs to another company:
 * it can be read, but its checkboxes are disabled and the button that adds accounts is missing.
 */
export function displayWizardResults(plan: Plan, madeFor?: string): void {
  wizardRecommendations = plan;
  const { workflow, suggested_accounts: accounts, tips, products_services: products } = plan;
  show('wizardLoading', false);
  show('wizardResults', true);
  draw(
    document.getElementById('wizardResults')!,
    html`${
      madeFor
        ? html`<p class="message message-warning">This plan was made for ${madeFor}. Open that company to add its accounts.</p>`
        : nothing
    }
    <section><h3>How to work</h3><dl class="wizard-workflow">
      ${workflowRow(workflow.use_invoices ? 'Write invoices' : 'No invoices needed', workflow.invoices_reason)}
      ${workflowRow(workflow.use_bills ? 'Enter bills' : 'No bills needed', workflow.bills_reason)}
      ${workflowRow(workflow.accounting_method === 'accrual' ? 'Sales count when they are invoiced' : 'Sales count when they are paid', workflow.method_reason)}</dl></section>
    <section><h3>Accounts for you</h3>${
      accounts.length === 0
        ? html`<p class="text-muted">The accounts that you have are enough.</p>`
        : html`<div id="wizardAccountsList" class="suggested-accounts">${accounts.map((account) => accountTemplate(account, Boolean(madeFor)))}</div>
          ${
            madeFor
              ? nothing
              : html`<button type="button" class="btn btn-primary" @click=${({ currentTarget }: Event) =>
                  whileBusy(
                    currentTarget as Element,
                    'Adding…',
                    addWizardSuggestedAccounts,
                  )}>Add chosen accounts</button>`
          }`
    }</section>
    ${tips.length > 0 ? html`<section><h3>Good to know</h3><ul class="bullets">${tips.map((tip) => html`<li>${tip}</li>`)}</ul></section>` : nothing}
    ${products?.length ? html`<section><h3>What firms like yours sell</h3><div class="card-grid">${products.map(productTemplate)}</div></section>` : nothing}`,
  );
  // showAccepted sets the footer once more after this call, since a stored plan needs other
  // buttons.
  showButtons({ wizardPrevBtn: true, wizardAcceptBtn: true, wizardRewriteBtn: true });
}

const workflowRow = (title: string, reason = ''): Content => html`<div><dt>${title}</dt><dd>${reason}</dd></div>`;

/**
 * The checkbox carries its whole account as JSON, from which readAccount gets it back. Adding
 * therefore needs no look at the plan.
 */
const accountTemplate = (account: SuggestedAccount, isOnlyRead: boolean): Content =>
  html`<label class="checkbox"><input type="checkbox" checked ?disabled=${isOnlyRead} data-account=${JSON.stringify(account)}>
    <span>${account.name}<small>${[account.number, account.type, account.reason].filter(Boolean).join(' · ')}</small></span></label>`;

const kinds = { service: ['clock', 'Service'], inventory: ['product', 'Inventory'] } as const;

function productTemplate({ name, description, type, suggested_price }: TypicalProduct): Content {
  // A type that is neither service nor inventory, or is missing, is shown as Non-Inventory.
  const [sign, label] = kinds[type as keyof typeof kinds] ?? ['tag', 'Non-Inventory'];
  // 45 becomes "$45.00". A missing price gives NaN, which is not above 0 and so reads "Variable",
  // as a price of 0 does.
  const price = Number(suggested_price);
  return html`<div class="card"><strong>${icon(sign)} ${name}</strong>${description ? html`<p class="text-muted">${description}</p>` : nothing}
    <p><span class="badge">${label}</span> ${price > 0 ? `$${price.toFixed(2)}` : 'Variable'}</p></div>`;
}

export function acceptWizardPlan(): void {
  if (!wizardRecommendations) {
    showNotice('No plan to accept', 'warning');
    return;
  }
  showNotice('Plan accepted! You can access it anytime from Settings → Setup Assistant.', 'success');
  showButtons({ wizardPrevBtn: true, wizardDoneBtn: true });
  keepPlan(wizardRecommendations);
  loadSetupWizardPage();
}

/**
 * Unlike startAnew this leaves the form alone, so earlier answers can be changed. After a stored
 * plan the form is empty, because showAccepted has reset it.
 */
export function rewriteWizardPlan(): void {
  wizardRecommendations = null;
  goTo(1);
  showNotice('Adjust your answers and generate a new plan', 'info');
}

/**
 * acceptedPlan throws for a stored plan that can't be read. That gets its own message, apart from
 * the case that none was kept.
 */
export async function viewSavedPlan(): Promise<void> {
  try {
    const accepted = acceptedPlan();
    if (accepted) await openModal(modalId, accepted);
    else showNotice('No saved plan found. Run the wizard first!', 'warning');
  } catch {
    showNotice('Could not load saved plan', 'error');
  }
}

/**
 * The order counts: goTo and displayWizardResults both set the footer, so showButtons has to come
 * last. Back and Keep are left out, since no answers belong to this plan here and it is kept
 * already.
 */
function showAccepted(accepted: AcceptedPlan): void {
  answersForm.reset();
  goTo(3);
  displayWizardResults(
    accepted.plan,
    isForOtherBooks(accepted) ? (accepted.companyName ?? 'another company') : undefined,
  );
  showButtons({ wizardRewriteBtn: true, wizardDoneBtn: true });
}

export async function addWizardSuggestedAccounts(): Promise<void> {
  // Disabled checkboxes are ticked too, but belong to another company's plan. ":enabled" keeps
  // them out.
  const ticked = modal.querySelectorAll<HTMLInputElement>('#wizardAccountsList input:checked:enabled');
  const accounts = [...ticked].flatMap(({ dataset }) => readAccount(dataset.account));
  if (accounts.length === 0) {
    showNotice('No accounts selected', 'warning');
    return;
  }
  // Noted before the request, because another company may be opened while it runs.
  const companyId = state.companyId;
  try {
    const { summary, errors } = await createSuggested(accounts);
    // The accounts are in the books for which they were asked. The message would appear over those
    // of another company.
    if (companyId !== state.companyId) return;
    // Empty arrays vanish with flat(), so a count of 0 isn't mentioned. 7 created, 1 skipped and 0
    // failed give "Created 7 account(s), 1 already existed".
    const counts = [
      `Created ${summary.created} account(s)`,
      summary.skipped > 0 ? `${summary.skipped} already existed` : [],
      summary.errors > 0 ? `${summary.errors} failed` : [],
    ].flat();
    const reasons = errors.map(({ reason }) => reason).join('; ');
    showNotice(counts.join(', ') + (reasons && `: ${reasons}`), summary.errors > 0 ? 'warning' : 'success');
  } catch (error) {
    if (!isAborted(error)) showNotice(`Error: ${(error as Error).message || 'Failed to create accounts'}`, 'error');
  }
}

/**
 * An account that can't be read is logged and dropped as an empty array, so the other ticked ones
 * are still added.
 */
function readAccount(text = ''): SuggestedAccount | [] {
  try {
    return JSON.parse(text) as SuggestedAccount;
  } catch (error) {
    console.error('A suggested account could not be read:', error);
    return [];
  }
}
