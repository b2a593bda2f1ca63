// Who is billed, and what each family still owes for care.
import { draw, html } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { request } from '../../../frame/browser/request.ts';
import { sumCents } from '../../../frame/common/money.ts';
import { childStatuses, type Family } from '../../common/preschool.ts';

export async function show(pane: HTMLElement): Promise<void> {
  // If `latest` gives no answer, the pane keeps what it shows.
  const families = await latest(pane, request<Family[]>('GET', '/api/preschool/families'));
  if (!families) return;
  // Adding in cents avoids the rounding errors of decimal fractions: 120.10 and 79.95 add up to
  // 20005 cents, and the division gives 200.05. No families give 0, though the empty state is
  // drawn then.
  const open = sumCents(families.map((family) => family.open_balance)) / 100;
  draw(
    pane,
    families.length === 0
      ? html`<div class="empty-state">${icon('people', 'icon-large')}<strong>No families yet</strong>
          <p>Families appear here as you enroll children. They are regular customers, so you receive their payments in the usual Receive Payment screen.</p></div>`
      : html`<dl class="figures">${figure('Open tuition balance', leadingAmount(open))}${figure('Families', String(families.length))}</dl>
          <div class="table-wrap"><table class="table two-lines"><thead><tr><th>Family</th><th>Children</th><th class="roomy">Contact</th><th class="col-amount amount">Open balance</th></tr></thead>
            <tbody>${families.map(familyRow)}</tbody></table></div>`,
  );
}

/**
 * A child in care appears by name alone, any other with its status in lower case in parentheses,
 * so the reader sees why a listed child may bring no tuition. Filtering the contact parts keeps a
 * missing email or phone from leaving a stray dot.
 */
const familyRow = ({
  customer_name,
  children,
  email,
  phone,
  open_balance,
}: Family) => html`<tr><td><strong>${customer_name}</strong></td>
  <td>${children
    .map(({ name, status }) => (status === 'enrolled' ? name : `${name} (${childStatuses[status].toLowerCase()})`))
    .join(', ')}</td>
  <td class="roomy">${[email, phone].filter(Boolean).join(' · ')}</td>${amountCell(open_balance, 'col-amount leads')}</tr>`;
