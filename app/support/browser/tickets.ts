// The user's reports as the support service keeps them, and the list of them in the settings.
import { type Content, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { capitalize } from '../../frame/browser/format.ts';
import { askSupportService, supportEmail } from './support-service.ts';

export interface Ticket {
  id: number;
  subject: string;
  description?: string;
  category?: string | null;
  status?: string;
  created_at: string;
  has_unread_support_message?: boolean;
  resolved_in_version?: string | null;
  resolution_notes?: string | null;
}

/** How a status is drawn: the dot of the shared styles that means the same. */
const statusLooks: Record<string, string> = {
  new: 'status-pending',
  open: 'status-pending',
  in_progress: 'status-soon',
  resolved: 'status-paid',
};

/** Null when the service gives no answer. What it refuses is an empty list. */
export async function readTickets(): Promise<Ticket[] | null> {
  const email = supportEmail();
  const answer = email ? await askSupportService(`/my-submissions?email=${encodeURIComponent(email)}`) : null;
  return answer && (answer.ok ? (answer.body.bug_reports ?? []) : []);
}

/** The list in the settings, where it is on screen. */
export async function loadRecentFeedback(): Promise<void> {
  const list = document.getElementById('recentFeedbackList');
  if (!list) return;
  const tickets = await readTickets();
  const say = (text: string) => html`<p class="text-muted">${text}</p>`;
  const content: Content = !supportEmail()
    ? say('Please log in to view your submissions.')
    : tickets?.length
      ? tickets.slice(0, 10).map((ticket) => html`<div class="ticket">${ticketSummary(ticket)}</div>`)
      : say('No recent submissions found.');
  draw(list, content);
}

export function ticketSummary(ticket: Ticket): TemplateResult {
  const { id, subject, category, created_at: createdAt, resolved_in_version: version } = ticket;
  return html`<span class="ticket-text">
      ${ticket.has_unread_support_message ? html`<span class="badge badge-accent">NEW REPLY</span>` : nothing}
      <strong>${subject}</strong>
      <small>#${id} | ${category || 'General'} | ${new Date(createdAt).toLocaleDateString()}</small>
      ${version ? html`<small class="text-success">Fixed in v${version}</small>` : nothing}</span>
    ${ticketStatus(ticket)}`;
}

export function ticketStatus({ status }: Ticket): TemplateResult {
  const name = status || 'open';
  return html`<span class="status ${statusLooks[name] ?? ''}">${capitalize(name.replace('_', ' '))}</span>`;
}
