/*
 * Draws a job's status as a badge; a status the tables lack still shows, as its raw value without
 * a colour.
 */
import { html } from '../../frame/browser/draw.ts';
import { type JobStatus, jobStatuses } from '../common/construction.ts';

const statusClasses: Record<JobStatus, string> = {
  active: 'status-paid',
  on_hold: 'status-pending',
  completed: 'status-void',
};

export const jobStatus = (status: JobStatus) =>
  html`<span class="status ${statusClasses[status] ?? ''}">${jobStatuses[status] ?? status}</span>`;
