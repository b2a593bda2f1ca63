// What the open company's reporting standard changes in the page: labels, and parts that only some standards know.
import { publishValue } from './publish.ts';
import { term } from './terminology.ts';
import { onViewShown } from './view.ts';

let currentReportingStandard = 'gaap';

/** The open company's standard: 'gaap', 'ifrs', 'fasb_958' (non-profit) or 'gasb' (government). */
export function reportingStandard(): string {
  return currentReportingStandard;
}

/** The style sheet shows the parts of each standard, those drawn later too. */
export function setReportingStandard(standard?: string | null): void {
  currentReportingStandard = (standard || 'gaap').toLowerCase();
  document.documentElement.dataset.standard = currentReportingStandard;
  applyTerms();
}

/** Called once, when the page starts. */
export function watchReportingStandard(): void {
  publishValue('currentReportingStandard', reportingStandard);
  onViewShown(applyTerms);
}

function applyTerms(): void {
  for (const element of document.querySelectorAll<HTMLElement>('[data-term]')) {
    if (element.dataset.term) element.textContent = term(element.dataset.term, currentReportingStandard);
  }
}
