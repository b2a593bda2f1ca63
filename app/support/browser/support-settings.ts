// The support center in the settings: the ways to write to support, and what became of the latest reports.
import { draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { openModal } from '../../frame/browser/modal.ts';
import { loadRecentFeedback } from './tickets.ts';
import './support-styles.ts';

/**
 * Draws the buttons and a 'Loading...' line first, so the forms can be opened while the reports
 * are still on their way. The buttons name their modals by id, and those exist once
 * report-forms.ts has been loaded.
 */
export async function showSupportCenter(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`<div class="stack support-center"><div class="toolbar">
        <button type="button" class="btn" @click=${() => openModal('bugReportModal')}>${icon('warning')}Report a Problem</button>
        <button type="button" class="btn" @click=${() => openModal('featureRequestModal')}>${icon('star')}Request a Feature</button>
        <button type="button" class="btn" @click=${() => openModal('askQuestionModal')}>${icon('help')}Ask a Question</button>
        <button type="button" class="btn" @click=${() => openModal('generalFeedbackModal')}>${icon('chat')}Give Feedback</button>
      </div>
      <h4>Your latest reports</h4>
      <div id="recentFeedbackList" class="stack"><p class="text-muted">Loading...</p></div></div>`,
  );
  // Awaited, so that whoever waits for this screen also waits until the attempt to load the list
  // has ended.
  await loadRecentFeedback();
}
