// Brings the books of another product in phases: lists, opening balances, the transactions since, and what they leave to be paid.
import { addStyles, draw, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import { fileStepsTemplate, initializeQBImport } from '../files/file-steps.ts';
import { showSingleFile, singleFileTemplate } from '../files/single-file.ts';
import { assistedMigration } from '../places.ts';
import { showUtilitiesModal } from '../utilities/utilities.ts';
import { phase4Template, startPhase4 } from './built-documents.ts';
import { historyTemplate, showQBImportHistory } from './import-history.ts';
import { type Phase, type Platform, platformNames, qbImportState } from './import-state.ts';
import { allPhases, phases, returnToPhaseSelection, setPhaseOpen, showView, showWhatIsNext } from './phase-views.ts';
import { emptyPhase1, phase1Template, skipPhase1, startPhase1 } from './phase1.ts';
import { emptyPhase2, phase2Template, selectPhase2ImportType, skipPhase2, startPhase2 } from './phase2.ts';
import { emptyPhase3, phase3Template, skipPhase3, startPhase3 } from './phase3.ts';
import styles from './wizard.css' with { type: 'text' };

// Mounts the import view with its platform cards, the list of phases and a hidden page for every
// phase, and connects them. Choosing a platform writes it to qbImportState and opens the first
// phase; the phases themselves live in their own modules and are reached through the starts table.
// A change of company clears what the pages show and returns to the selection. The pages are
// mounted together when this module loads, which lets the phase modules find their elements by id
// later.
addStyles(styles);

/**
 * The order of the keys is the order of the cards on screen. The ids also serve markPlatform,
 * which finds the selected card by them.
 */
const cards: Record<Platform, { id: string; text: string }> = {
  'quickbooks-desktop': { id: 'platformQBD', text: 'IIF lists and reports' },
  'quickbooks-online': { id: 'platformQBO', text: 'Excel exports' },
  xero: { id: 'platformXero', text: 'CSV and Excel exports' },
  manual: { id: 'platformManual', text: 'Templates to fill' },
};
const platforms = Object.keys(cards) as Platform[];

/**
 * A phase without a skip function gets no Skip button, as with phase 4.
 */
const starts: Record<Phase, { start: () => unknown; skip?: () => void }> = {
  1: { start: startPhase1, skip: skipPhase1 },
  2: { start: startPhase2, skip: skipPhase2 },
  3: { start: startPhase3, skip: skipPhase3 },
  4: { start: startPhase4 },
};

const section = mountView('quickbooks-import', {
  actions: html`<button type="button" class="btn btn-quiet" @click=${showUtilitiesModal}>${icon('settings')}Utilities</button>
    <button type="button" class="btn" @click=${showQBImportHistory}>${icon('clock')}Import history</button>`,
  body: html`<ol class="steps hidden" id="qbSteps"></ol>
    <div class="wizard-page" id="qbPhaseSelection">
      <header><h2>Where do your books come from?</h2></header>
      <div class="platform-cards">${platforms.map(
        (platform) => html`<button type="button" class="platform-card" id=${cards[platform].id} aria-pressed="false"
          @click=${() => selectPlatform(platform)}><strong>${platformNames[platform]}</strong><small>${cards[platform].text}</small></button>`,
      )}</div>
      <div class="stack" id="assistedMigrationOffer"></div>
      <div class="import-phases">${allPhases.map(phaseTemplate)}</div>
      <p class="text-muted">Or begin with <button type="button" class="btn-link" @click=${showSingleFile}>one file</button> that holds
        several lists, or with <button type="button" class="btn-link" @click=${initializeQBImport}>all files at once</button>.</p>
    </div>
    ${phase1Template()}${phase2Template()}${phase3Template()}${phase4Template()}${historyTemplate()}${singleFileTemplate()}${fileStepsTemplate()}
    <div class="wizard-page qb-phase-view hidden" id="qbWhiteGlove"></div>`,
});
section.classList.add('wizard');

// Asked at every showing of the view and not once at mounting, so the offer can come or go in
// between.
registerView('quickbooks-import', { onShow: offerAssistedMigration });
onCompanyChanged(resetQBImportState);

/**
 * Draws the state before any platform is chosen: Start is disabled for phases 1 to 3 and enabled
 * for phase 4, while Skip is enabled for phase 1 alone. These are starting values, which
 * selectPlatform and setPhaseOpen change later on the live buttons.
 */
function phaseTemplate(phase: Phase) {
  const { title, text } = phases[phase];
  const { start, skip } = starts[phase];
  return html`<div class="setting"><span class="step-sign">${phase}</span><div><strong>${title}</strong><p>${text}</p></div>
    <span class="status status-paid" id=${`phase${phase}Status`}></span>
    <div class="toolbar"><button type="button" class="btn" id=${`startPhase${phase}Btn`} aria-label=${`Start phase ${phase}: ${title}`}
      ?disabled=${phase < 4} @click=${start}>Start</button>${
        skip
          ? html`<button type="button" class="btn btn-quiet" aria-label=${`Skip phase ${phase}: ${title}`} ?disabled=${phase > 1} @click=${skip}>Skip</button>`
          : nothing
      }</div></div>`;
}

/**
 * The platform is stored before showWhatIsNext runs, so that the next step is worked out with the
 * choice in place. Phase 1 needs nothing but a platform, so its Start button is enabled here.
 */
export function selectPlatform(platform: Platform): void {
  qbImportState.platform = platform;
  markPlatform(cards[platform]?.id ?? 'platformManual');
  field('startPhase1Btn').disabled = false;
  showWhatIsNext();
  // Capitalizes the first letter and each letter after a hyphen, and turns the hyphen into a
  // space: quickbooks-online becomes "Quickbooks Online".
  const name = platform.replace(
    /(^|-)([a-z])/g,
    (_match, hyphen, letter) => (hyphen ? ' ' : '') + letter.toUpperCase(),
  );
  showNotice(`Platform selected: ${name}`, 'success');
}

/**
 * Selects one card and clears the others. No element has null as its id, so passing null clears
 * them all. The pressed state is set along with the class, to tell screen readers the same as the
 * colours tell the eye.
 */
function markPlatform(id: string | null): void {
  for (const card of document.querySelectorAll('.platform-card')) {
    card.classList.toggle('selected', card.id === id);
    card.ariaPressed = String(card.id === id);
  }
}

/** What belongs to one company's migration leaves the screen with the company; the state itself is empty already. */
export function resetQBImportState(): void {
  markPlatform(null);
  // Phase 1 waits for a platform again, as it did when the view was mounted; phases 2 and 3 are
  // closed in the next line.
  field('startPhase1Btn').disabled = true;
  for (const phase of [2, 3] as const) setPhaseOpen(phase, false);
  for (const phase of allPhases) document.getElementById(`phase${phase}Status`)!.textContent = '';
  // These empty fields and previews directly, without the question that the Clear button of phase
  // 3 asks, because the data belongs to the company just left.
  emptyPhase1();
  emptyPhase2();
  selectPhase2ImportType('trial-balance');
  emptyPhase3();
  // A value set from code fires no change event, so emptying the date of phase 3 does not start
  // changeDate and its new upload.
  for (const id of ['p2MigrationDate', 'p3MigrationDateInput']) field(id).value = '';
  document.getElementById('p2DateDisplay')!.textContent = 'migration date';
  // Comes last, so that the selection is shown when the pages behind it are already empty.
  returnToPhaseSelection();
}

async function offerAssistedMigration(): Promise<void> {
  const { content } = assistedMigration;
  // Without any content registered in assistedMigration the answer is false and the place for the
  // offer is drawn empty, which also removes an earlier offer.
  const isOffered = (await content?.isOffered()) ?? false;
  draw(
    document.getElementById('assistedMigrationOffer')!,
    content && isOffered
      ? html`<div class="card setting" id="whiteGloveCard"><div><strong>${content.title}</strong><p>${content.text}</p></div>
          <button type="button" class="btn" @click=${openAssistedMigration}>Have it done</button></div>
        <p class="text-muted" id="whiteGloveDivider">Or bring them over yourself:</p>`
      : nothing,
  );
}

/**
 * Switches to the page first and lets the content draw itself into it afterwards, so the user sees
 * the change of page while that is still loading.
 */
export async function openAssistedMigration(): Promise<void> {
  showView('qbWhiteGlove');
  await assistedMigration.content?.show(document.getElementById('qbWhiteGlove')!);
}
