// What the customer sees once the books are handed over.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { wgRenderAccessPanel } from './access-step.ts';
import { wgRenderFileGroups, wgRenderFilesProgress } from './files-step.ts';
import { isFullHistory, wgFormatDate, wgRecordsLabel } from './parts.ts';
import { wgState } from './state.ts';
import { wgRenderThread } from './thread.ts';
import { wgRenderTieout } from './tieout-report.ts';

/**
 * Has two stages. Until delivery the file tiles and the progress stay, so missing reports can
 * still be added; after it they give way to the finished report. Access and messages remain in
 * both.
 */
export function wgRenderSubmitted(): Content {
  const { job, tieout } = wgState;
  // A job that isn't there counts as not delivered, so the waiting text is the fallback.
  const isDelivered = job?.status === 'delivered';
  return html`<section class="stack">${
    isDelivered
      ? html`<h3>Your books are here</h3><p>The migration is finished. The report below shows your balances against QuickBooks, line by line.</p>`
      : html`<h3>We've got it from here</h3><p>Your migration is with us. We'll work in your books directly, and you'll get a message here
        whenever we need a decision from you — duplicate account names and the like. When it's done you'll get a tie-out report showing
        your balances against QuickBooks, line by line.</p>${startTemplate()}`
  }${factsTemplate()}</section>
    ${tieout ? wgRenderTieout(tieout) : nothing}
    ${
      isDelivered
        ? nothing
        : html`<section class="stack"><h3>Your QuickBooks files</h3>${wgRenderFilesProgress()}${wgRenderFileGroups()}</section>`
    }
    ${wgRenderAccessPanel()}${wgRenderThread()}`;
}

/**
 * Knows three cases, tested in this order: work has begun, a latest start is promised, or neither
 * is known and nothing is returned. Once both dates are set, the real start wins over the promise.
 */
function startTemplate(): Content {
  // The empty object lets this be taken apart while there is no job; both dates are then
  // undefined.
  const { started_at: startedAt, start_by: startBy } = wgState.job ?? {};
  if (startedAt)
    return html`<p><strong>We started on ${wgFormatDate(startedAt)}.</strong> We'll post here if anything needs a decision from you.</p>`;
  if (!startBy) return null;
  return html`<p><strong>We'll begin by ${wgFormatDate(startBy)}</strong> — often sooner. We'll message you here the moment we start.</p>
    <p class="text-muted">We don't quote a finish date, because part of it depends on you: if two of your accounts share a name we'll ask
      you which is which, and the answer is yours to give. You'll get the report as soon as the numbers tie.</p>`;
}

function factsTemplate(): Content {
  const { job, files } = wgState;
  const isFull = isFullHistory();
  // Each key is the label that appears on screen, and the rows come in the order in which the keys
  // are written. The first label depends on the history, since the same date then means the start
  // with QuickBooks. The reference is spread in only if there is a ticket: spreading undefined or
  // null adds no key, so no empty row appears.
  const facts = {
    [isFull ? 'Started using QuickBooks:' : 'Migration date:']: wgFormatDate(job?.cutover_date),
    'History:': isFull
      ? "Everything since you started (we'll talk it through first)"
      : 'Balances on your migration date, then every transaction after it',
    'Invoices and bills:': wgRecordsLabel(),
    'Files received:': files.length,
    ...(job?.ticket_id && { 'Reference:': `#${job.ticket_id}` }),
  };
  return html`<dl class="wg-facts">${Object.entries(facts).map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`;
}
