// What the user has chosen so far, and which step is on the screen.

import { draw } from '../../app/frame/browser/draw.ts';
import { icon } from '../../app/frame/browser/icons.ts';
import type { PostgresDetection, SingleConnection } from '../bridge.ts';
import { element, show } from './elements.ts';

export type Step = 1 | 2 | '2half' | 3 | 4;

export type SavedConnection = Pick<SingleConnection, 'host' | 'port' | 'database' | 'user' | 'password'>;

interface WizardState {
  currentStep: Step;
  installationType: 'new' | 'existing' | null;
  databaseLocation: 'local' | 'network' | 'cloud' | null;
  connectionMode: 'lan' | 'remote' | 'both' | null;
  postgresDetectionResult: PostgresDetection | null;
  /** The superuser's, known when this program installed PostgreSQL. */
  autoInstallPassword: string | null;
  savedAppCredentials: SavedConnection | null;
}

export const wizard: WizardState = {
  currentStep: 1,
  installationType: null,
  databaseLocation: null,
  connectionMode: null,
  postgresDetectionResult: null,
  autoInstallPassword: null,
  savedAppCredentials: null,
};

export const isLocalDatabase = () => wizard.installationType === 'new' && wizard.databaseLocation === 'local';

let visit = new AbortController();

/** Aborted as soon as the user leaves the step: what was started there must not move the wizard any more. */
export const currentVisit = () => visit.signal;

/** Does the work after the delay, unless the user has left the step by then. */
export function later(delayMs: number, work: () => unknown): void {
  const { signal } = visit;
  setTimeout(() => {
    if (!signal.aborted) work();
  }, delayMs);
}

const indicatorPlaces: Record<Step, number> = { 1: 1, 2: 2, '2half': 3, 3: 3, 4: 4 };

export function showStep(step: Step): void {
  visit.abort();
  visit = new AbortController();
  wizard.currentStep = step;
  for (const section of document.querySelectorAll('.step')) {
    section.classList.toggle('hidden', section.id !== `step${step}`);
  }
  // The keyboard goes on from here, and screen readers say where the user is.
  document.querySelector<HTMLElement>(`#step${step} .step-title`)?.focus();
  const active = indicatorPlaces[step];
  [...element('stepIndicator').children].forEach((item, index) => {
    const isCompleted = index + 1 < active;
    item.classList.toggle('completed', isCompleted);
    draw(item.firstElementChild!, isCompleted ? icon('done') : `${index + 1}.`);
    item.classList.toggle('active', index + 1 === active);
    item.ariaCurrent = index + 1 === active ? 'step' : null;
  });
  scrollTo(0, 0);
}

/** Cards of which one is chosen. */
export function onChoice(groupId: string, choose: (value: string) => void): void {
  const group = element(groupId);
  group.addEventListener('click', (event) => {
    const chosen = (event.target as Element).closest<HTMLElement>('.card');
    if (!chosen) return;
    markChoice(group, chosen.dataset.value!);
    choose(chosen.dataset.value!);
  });
}

export function markChoice(group: Element, value: string | null): void {
  for (const card of group.querySelectorAll<HTMLElement>('.card'))
    card.ariaPressed = String(card.dataset.value === value);
}

export function showOnly(ids: readonly string[], shownId: string | null): void {
  for (const id of ids) show(id, id === shownId);
}
