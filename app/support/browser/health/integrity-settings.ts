// The last look at the data of all companies, with both repairs, for the primary administrator.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showFailure, showNotice, showProgress } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import type { CheckResult, IntegrityRun } from '../../common/health.ts';

/** By the kind of fault, what mends it. */
const repairs: Record<string, { path: string; text: string; done: string }> = {
  accountBalances: { path: 'repair-account-balances', text: 'Repair balances', done: 'account balances repaired' },
  invoicePayments: { path: 'repair-invoice-payments', text: 'Repair paid amounts', done: 'invoices repaired' },
};

/**
 * Other users get one sentence, and no request is sent for them.
 */
export async function showIntegrity(container: HTMLElement): Promise<void> {
  if (!state.user?.isPrimaryAdmin) {
    draw(container, html`<p class="text-muted">The primary administrator sees here whether the data are sound.</p>`);
    return;
  }
  const { runs } = await request<{ runs: IntegrityRun[] }>('GET', '/api/data-integrity');
  // The first run is taken for the latest, so the list has to come newest first. An empty list
  // gives undefined, which verdict words as not checked yet.
  show(container, runs[0]);
}

/**
 * Draws sentence, button and rows from one and the same run. It is called again with the answer of
 * each new check, so nothing from an earlier run has to be updated by hand.
 */
function show(container: HTMLElement, run: IntegrityRun | undefined): void {
  const checkNow = () =>
    work(container, async () => {
      show(container, await request<IntegrityRun>('POST', '/api/data-integrity/run'));
    });
  draw(
    container,
    html`<div class="setting"><span>${verdict(run)}</span>
        <button type="button" class="btn btn-small" @click=${checkNow}>Check now</button></div>
      ${Object.entries(run?.checks ?? {}).map(([key, check]) => checkRow(container, key, check))}`,
  );
}

/**
 * The order of the tests decides: a run that broke off comes first, then faults, then checks that
 * could not be made. With two kinds of faults and one check in error, the sentence names the two;
 * the third shows only in its row as 'Not checked'.
 */
function verdict(run: IntegrityRun | undefined): string {
  if (!run) return 'The data have not been checked yet. That happens once a day.';
  const when = formatMoment(run.timestamp);
  if (run.error) return `The check of ${when} failed: ${run.error}`;
  if (run.issuesFound > 0) return `Kinds of faults found on ${when}: ${run.issuesFound}.`;
  const isWhole = Object.values(run.checks ?? {}).every(({ status }) => status !== 'error');
  return isWhole ? `All was well on ${when}.` : `Not everything could be checked on ${when}.`;
}

function checkRow(container: HTMLElement, key: string, check: CheckResult): Content {
  const look = { passed: 'status-paid', failed: 'status-overdue', error: 'status-soon' }[check.status];
  // Only a failed check has something to mend, and only the kinds listed in repairs have a button
  // for it.
  const repair = check.status === 'failed' ? repairs[key] : undefined;
  const faults = check.issues?.map(({ message, count }) => `${message}: ${count}`) ?? [check.error];
  return html`<div class="setting"><span><strong>${check.name}</strong>${faults.map((fault) => html`<p>${fault}</p>`)}</span>
    <span class="toolbar"><span class="status ${look}">${check.status === 'passed' ? 'Sound' : check.status === 'failed' ? 'Faults' : 'Not checked'}</span>
    ${
      repair
        ? html`<button type="button" class="btn btn-small" @click=${() => mend(container, repair)}>${repair.text}</button>`
        : null
    }</span></div>`;
}

function mend(container: HTMLElement, { path, done }: { path: string; done: string }): Promise<void> {
  return work(container, async () => {
    const answer = await request('POST', `/api/data-integrity/${path}`);
    // An answer may arrive and still report failure. Throwing takes it the same way as a failed
    // request: work shows it, and no new check is run.
    if (!answer.success) throw new Error(answer.error);
    showNotice(`${answer.repaired} ${done}`, 'success');
    // The check runs again after the repair, so that the rows show what the data are like now.
    show(container, await request<IntegrityRun>('POST', '/api/data-integrity/run'));
  });
}

/**
 * All buttons in the container are disabled first, so that no second check or repair starts
 * meanwhile. They are enabled here only after a failure; after success both steps have ended in
 * show, which draws the container anew.
 */
async function work(container: HTMLElement, step: () => Promise<void>): Promise<void> {
  for (const button of container.querySelectorAll('button')) button.disabled = true;
  try {
    await showProgress('Looking through the data of all companies…', step());
  } catch (error) {
    showFailure(error);
    for (const button of container.querySelectorAll('button')) button.disabled = false;
  }
}
