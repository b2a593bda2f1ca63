// What a customer has said to an estimate, with the signature and what else proves it.
import { factList } from '../../../documents/browser/document-view.ts';
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import type { AcceptanceEvent } from '../../common/acceptance.ts';
import type { StoredEstimate } from '../../common/estimates.ts';

/**
 * Renders what the customer decided on an estimate, as markup without any state of its own. The
 * estimate's own fields give the answer that holds now, and the separate list of events gives the
 * history. A refusal is looked at first, so it is what shows if both dates are set; without either
 * date there is nothing to draw.
 */
export function answerTemplate(estimate: StoredEstimate): Content {
  const { accepted_at, declined_at, decline_reason } = estimate;
  if (declined_at)
    return html`<div class="message message-error">Declined by the customer on ${formatMoment(declined_at)}${
      decline_reason ? html`: <span class="lines">${decline_reason}</span>` : nothing
    }</div>`;
  return accepted_at ? acceptanceTemplate(estimate, accepted_at) : null;
}

function acceptanceTemplate(estimate: StoredEstimate, acceptedAt: string): Content {
  // Name and title are joined only where present, so a missing title leaves no stray comma.
  // Picture and terms are left out when empty.
  const { accepted_by_name: name, accepted_by_title: title, signature_data: picture, acceptance_terms_text } = estimate;
  return html`<div class="message message-success stack">
    <div class="document-columns">
      ${factList([
        ['Accepted by', html`<strong>${[name, title].filter(Boolean).join(', ')}</strong>`],
        ['Email', estimate.accepted_by_email],
        ['On', formatMoment(acceptedAt)],
        ['From', estimate.signature_ip],
      ])}
      ${picture ? html`<img class="signature-picture" src=${picture} alt="Signature of ${name}">` : nothing}
    </div>
    ${
      acceptance_terms_text
        ? html`<details><summary>The terms that were accepted</summary><div class="lines">${acceptance_terms_text}</div></details>`
        : nothing
    }</div>`;
}

/** Earlier answers too: an estimate that was corrected is signed again. */
export function historyTemplate(
  { accepted_at, declined_at }: StoredEstimate,
  events: readonly AcceptanceEvent[],
): Content {
  // The answer that holds now is already shown by `answerTemplate`, so a single event beside it
  // adds nothing and the list starts at two. With neither date set, one event is enough, since it
  // appears nowhere else.
  if (events.length <= (accepted_at || declined_at ? 1 : 0)) return null;
  return html`<section><h3>Answers so far</h3>${factList(
    events.map((event) => [
      formatMoment(event.created_at),
      [capitalize(event.event_type), event.actor_name && `by ${event.actor_name}`, event.details?.reason]
        .filter(Boolean)
        .join(' '),
    ]),
  )}</section>`;
}
