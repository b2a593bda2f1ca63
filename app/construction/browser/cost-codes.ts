// The codes by which a company tells its costs apart.
import { draw, html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { choiceField, textField } from '../../frame/browser/form-fields.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { newRequestKey, request } from '../../frame/browser/request.ts';
import { type CostCode, costTypes } from '../common/construction.ts';
import { jobsChanged } from './changes.ts';

/**
 * A falsy answer from `latest` leaves the pane as it is. A company without codes gives an empty
 * array, which is truthy, so it passes that check and is drawn as the empty state.
 */
export async function show(pane: HTMLElement): Promise<void> {
  const codes = await latest(pane, request<CostCode[]>('GET', '/api/construction/cost-codes'));
  if (!codes) return;
  // Without `preventDefault` the browser would submit the form itself and leave the page.
  const submit = (event: Event) => {
    event.preventDefault();
    void cnSubmitCode();
  };
  draw(
    pane,
    html`<form class="toolbar fields-in-line writes" @submit=${submit}>
        ${textField('Code', { id: 'cnCcCode', placeholder: '03-000' })}
        ${textField('Name', { id: 'cnCcName', placeholder: 'Concrete & Foundation' })}
        ${choiceField(
          'Type',
          costTypes.map((type) => [type, type] as const),
          { id: 'cnCcType' },
        )}
        <button type="submit" class="btn">${icon('add')}Add</button></form>
      ${codes.length > 0 ? table(codes) : noCodes()}`,
  );
}

const table = (codes: readonly CostCode[]) => html`<div class="table-wrap"><table class="table">
  <thead><tr><th class="col-number">Code</th><th>Name</th><th class="col-type">Type</th></tr></thead>
  <tbody>${codes.map(({ code, name, cost_type }) => html`<tr><td class="date">${code}</td><td>${name}</td><td>${cost_type}</td></tr>`)}</tbody>
</table></div>`;

const noCodes = () => html`<div class="empty-state">${icon('tag', 'icon-large')}<strong>No cost codes yet</strong>
  <p>Cost codes group job spend (concrete, framing, electrical…) so the job-cost report means something. Click <strong>Load Starter Codes</strong> for a standard list, then add your own.</p>
  <button type="button" class="btn btn-primary writes" @click=${cnSeedCodes}>Load Starter Codes</button></div>`;

/**
 * The input is read from the page by id, so the tab must be drawn before this is called.
 */
export async function cnSubmitCode(): Promise<void> {
  const [code, name] = [field('cnCcCode'), field('cnCcName')];
  // Spaces alone count as missing. With both fields empty the complaint goes to the code, since
  // `find` stops at the first.
  const missing = [code, name].find((each) => !each.value.trim());
  if (missing) {
    complainAbout(missing, 'Enter a code and name');
    return;
  }
  await request('POST', '/api/construction/cost-codes', {
    ...{ code: code.value, name: name.value, cost_type: field('cnCcType').value, request_key: newRequestKey() },
  });
  showNotice('Cost code added', 'success');
  // The workspace follows this announcement. It is awaited so that the focus is set afterwards, on
  // the code field as it then stands, ready for the next code.
  await jobsChanged();
  field('cnCcCode').focus();
}

/**
 * The notice shows the server's count of codes created, not the length of a list known here. The
 * announcement then lets the workspace replace the empty state with the table.
 */
export async function cnSeedCodes(): Promise<void> {
  const { created } = await request<{ created: number }>('POST', '/api/construction/cost-codes/seed-defaults');
  showNotice(`${created} starter cost codes added`, 'success');
  await jobsChanged();
}
