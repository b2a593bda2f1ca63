// The views of the wizard, of which one is shown at a time, and which phases are open already.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { type Phase, qbImportState } from './import-state.ts';

export const phases: Record<Phase, { title: string; text: string }> = {
  1: { title: 'Lists', text: 'Accounts, customers, vendors' },
  2: { title: 'Opening balances', text: 'What the firm had on the day' },
  3: { title: 'Transactions', text: 'The history since then' },
  4: { title: 'Bills and invoices', text: 'What is still to be paid' },
};
export const allPhases = [1, 2, 3, 4] as const;

const element = (id: string) => document.getElementById(id)!;
const statusOf = (phase: Phase) => element(`phase${phase}Status`);

export function showPhase(phase: Phase): void {
  showView(`qbPhase${phase}`);
  qbImportState.currentPhase = phase;
  drawSteps();
  element('qbSteps').classList.remove('hidden');
}

export function returnToPhaseSelection(): void {
  showView('qbPhaseSelection');
  qbImportState.currentPhase = null;
  showWhatIsNext();
}

/** Also a panel that belongs to none of the phases. */
export function showView(id: string): void {
  for (const view of document.querySelectorAll('.qb-phase-view, #qbPhaseSelection'))
    view.classList.toggle('hidden', view.id !== id);
  element('qbSteps').classList.add('hidden');
  element('content-area').scrollTop = 0;
  // What had the focus is gone with the view before.
  const heading = element(id).querySelector<HTMLElement>('h2');
  heading?.setAttribute('tabindex', '-1');
  heading?.focus({ preventScroll: true });
}

/** Says on the first screen what became of a phase, and opens the next one. */
export function completePhase(phase: Phase, text: string): void {
  statusOf(phase).textContent = text;
  if (phase < 3) setPhaseOpen((phase + 1) as 2 | 3, true);
  // New transactions bring new bills and invoices.
  if (phase === 3) statusOf(4).textContent = '';
  showWhatIsNext();
}

/** The button after the one that starts a phase skips it. */
export function setPhaseOpen(phase: 2 | 3, isOpen: boolean): void {
  const start = field(`startPhase${phase}Btn`);
  start.disabled = !isOpen;
  (start.nextElementSibling as HTMLButtonElement).disabled = !isOpen;
}

/** The first phase that isn't done has the filled button, once it can be started. */
export function showWhatIsNext(): void {
  const next = allPhases.find((phase) => !statusOf(phase).textContent);
  for (const phase of allPhases) {
    const start = field(`startPhase${phase}Btn`);
    start.classList.toggle('btn-primary', phase === next && !start.disabled);
  }
}

export const stepsTemplate = (steps: readonly string[]): Content =>
  html`<ol class="bullets text-muted">${steps.map((step) => html`<li>${step}</li>`)}</ol>`;

/** What stands below a phase: the way back, and what it does. */
export const footTemplate = (buttons: Content): Content =>
  html`<footer class="wizard-foot"><button type="button" class="btn btn-quiet" @click=${returnToPhaseSelection}>${icon('back')}Phases</button>
    <span class="spacer"></span>${buttons}</footer>`;

function drawSteps(): void {
  const current = qbImportState.currentPhase;
  draw(
    element('qbSteps'),
    allPhases.map((phase) => {
      const isDone = phase !== current && statusOf(phase).textContent !== '';
      return html`<li class=${isDone ? 'done' : phase === current ? 'current' : ''} aria-current=${phase === current ? 'step' : 'false'}>
        <span class="step-sign">${isDone ? icon('done') : phase}</span>
        <span>${phases[phase].title}<small>${phases[phase].text}</small></span></li>`;
    }),
  );
}
