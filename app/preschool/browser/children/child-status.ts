/*
 * Renders a child's status as a label; typing `classes` by `ChildStatus` makes the compiler demand
 * a class for each status.
 */
import { html } from '../../../frame/browser/draw.ts';
import { type ChildStatus, childStatuses } from '../../common/preschool.ts';

const classes: Record<ChildStatus, string> = {
  enrolled: 'status-paid',
  waitlist: 'status-pending',
  withdrawn: 'status-void',
};

export const childStatus = (status: ChildStatus) =>
  html`<span class="status ${classes[status]}">${childStatuses[status]}</span>`;
