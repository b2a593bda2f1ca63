// The choice of a role in a form, with what it may do below it.
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { request } from '../../../frame/browser/request.ts';

interface Role {
  id: number;
  role_name: string;
  description: string | null;
}

/** They come with the program, so one answer serves all forms. */
let roles: readonly Role[] = [];

/** The form sends it as `roleId`. `offerRoles` gives it its choices each time the form opens. */
export function roleField(id: string): TemplateResult {
  return html`<div class="field"><label class="field-label" for=${id}>Role</label>
    <select class="form-select" id=${id} name="roleId" aria-describedby="${id}Description" required
      @change=${() => describeRole(id)}></select>
    <small class="field-hint" id="${id}Description"></small></div>`;
}

export async function offerRoles(id: string, chosenId: number | null = null): Promise<void> {
  if (roles.length === 0) roles = await request<Role[]>('GET', '/api/roles');
  draw(
    field(id),
    html`<option value="">Select role...</option>
      ${roles.map((role) => html`<option value=${role.id}>${capitalize(role.role_name)}</option>`)}`,
  );
  field(id).value = String(chosenId ?? '');
  describeRole(id);
}

function describeRole(id: string): void {
  const chosen = roles.find((role) => String(role.id) === field(id).value);
  const description = chosen
    ? chosen.description || 'No description available'
    : 'Select a role to see its description';
  document.getElementById(`${id}Description`)!.textContent = description;
}
