// The first step: where the books come from, and from which day on.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { platforms, recordDetails } from '../../common/migration/answers.ts';
import { wgCaptureIntake } from './intake.ts';
import { isFullHistory, wgFormatDate, wgNav } from './parts.ts';
import { panelChanged, wgState } from './state.ts';
import { leaveIntake } from './steps.ts';

/**
 * A platform without an entry here gets a card with its title alone.
 */
const platformTexts: Record<string, string> = {
  'quickbooks-desktop': 'The program on your computer',
  'quickbooks-online': 'In the browser',
};

/**
 * The answers that a click sets directly. The text fields and the checkbox are read from the form
 * by wgCaptureIntake instead.
 */
type Chosen = 'platform' | 'record_detail' | 'cutover_date';

function choose(field: Chosen, value: string): void {
  // Has to come before the choice is stored, because it writes cutover_date from the date input.
  // With that input empty and an offered date clicked, the capture stores null and the next line
  // replaces it; the other way round the choice would be lost. It also keeps typed notes through
  // the redraw.
  wgCaptureIntake();
  // Makes a new object instead of changing the old one. After a load, job and savedJob are the
  // same object, and keepIntake compares the two to see whether anything has to be sent.
  wgState.job = { ...wgState.job, [field]: value };
  void panelChanged();
}

const wgChoiceCard = (field: Chosen, value: string, title: string, text?: string): Content => {
  const isSelected = wgState.job?.[field] === value;
  return html`<button type="button" class="platform-card ${isSelected ? 'selected' : ''}" aria-pressed=${isSelected ? 'true' : 'false'}
    @click=${() => choose(field, value)}><strong>${title}</strong>${text ? html`<small>${text}</small>` : nothing}</button>`;
};

function dateTemplate(isFull: boolean): Content {
  const { job, cutover } = wgState;
  // In January both may be the same day.
  const offered = cutover && !isFull ? [...new Set([cutover.recommended, cutover.sooner])] : [];
  // Matched to the dates by position. A set keeps the order of entry, so a single remaining date
  // carries the recommended label.
  const labels = [cutover?.recommendedLabel, cutover?.soonerLabel];
  return html`<div class="toolbar"><input type="date" class="form-input" id="wgCutoverDate" max=${todayLocal()} .value=${job?.cutover_date ?? ''}
      aria-label=${isFull ? 'Start with QuickBooks' : 'Migration date'}>${offered.map(
        (date, index) =>
          html`<button type="button" class="btn btn-small" @click=${() => choose('cutover_date', date)}>${wgFormatDate(date)}, ${labels[index]}</button>`,
      )}</div>`;
}

export function intakeStep(): Content {
  const isFull = isFullHistory();
  // The checkbox changes the heading, the hint and the offered dates, so it needs a redraw at
  // once. The capture goes first: it stores the new depth, from which the redraw sets the box
  // again.
  const followDepth = () => {
    wgCaptureIntake();
    void panelChanged();
  };
  return html`<section class="stack"><h3>Where are your books now?</h3>
      <div class="platform-cards">${Object.entries(platforms).map(([key, title]) => wgChoiceCard('platform', key, title, platformTexts[key]))}</div></section>
    <section class="stack"><h3>${isFull ? 'Roughly when did you start with QuickBooks?' : 'From which day on do you want to work here?'}</h3>
      ${dateTemplate(isFull)}
      <p class="text-muted">${isFull ? 'We bring over everything since then.' : 'We bring over what each account held on that day, and everything that happened since.'}</p>
      <label class="checkbox"><input type="checkbox" id="wgFullHistory" .checked=${isFull} @change=${followDepth}> Bring over everything since we started with QuickBooks</label></section>
    <section class="stack"><h3>How should invoices and bills come across?</h3>
      <div class="platform-cards">${Object.entries(recordDetails).map(([key, title]) => wgChoiceCard('record_detail', key, title))}</div></section>
    <div class="form-grid">
      <label class="field"><span>Other systems that are connected to your books</span>
        <textarea class="form-textarea" id="wgConnectedSystems" rows="2" placeholder="A shop, a till, payroll…" .value=${wgState.job?.connected_systems ?? ''}></textarea></label>
      <label class="field"><span>Anything that we should know</span>
        <textarea class="form-textarea" id="wgCustomerNotes" rows="2" .value=${wgState.job?.customer_notes ?? ''}></textarea></label></div>
    ${wgNav({ next: 'Next: files', run: wgSaveIntake })}`;
}

/**
 * The 1 is the index of the files step among the panel's screens.
 */
export const wgSaveIntake = (): Promise<void> => leaveIntake(1);
