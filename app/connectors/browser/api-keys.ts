// The keys with which other programs work in the company's books.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import type { ListedKey } from '../common/api-access.ts';
import { integrationsEmptyState, readForManagers } from './empty-state.ts';
import { creatingFooter, resultArea, showCreationForm, showSecret, tellLostSecret } from './shown-once.ts';

/**
 * Serves for reading and creating; revoking appends the id of the key.
 */
const path = '/api/integrations/api-keys';
/**
 * Set by showApiKeys. While it is null, renderApiKeys draws nothing and readForManagers sends no
 * request.
 */
let place: HTMLElement | null = null;
/**
 * The keys as last read, replaced as a whole by each successful load, so that renderApiKeys can
 * draw again without a request.
 */
let apiKeysCache: ListedKey[] = [];
let documentation = '';

/**
 * One dialog with two faces: the form, and the result area where submitApiKey shows the new
 * secret.
 */
const modal = mountModal({
  id: 'apiKeyModal',
  title: 'Create API key',
  size: 'small',
  body: html`<div class="stack" data-part="form">
      <label class="field"><span>Name</span><input class="form-input" id="apiKeyName" maxlength="120" autocomplete="off"
        placeholder="Web shop" autofocus></label>
      <fieldset class="field"><legend>What it may do</legend>
        <label class="checkbox"><input type="checkbox" id="apiKeyRead"> Read records and reports</label>
        <label class="checkbox"><input type="checkbox" id="apiKeyWrite"> Create and change records</label></fieldset>
    </div>${resultArea}`,
  footer: creatingFooter('Create key'),
  // The dialog is reused, so each opening resets what was typed and brings the form back in place
  // of an earlier secret. Reading is ticked and writing is not, so write access takes a deliberate
  // click.
  onOpen: () => {
    field('apiKeyName').value = '';
    field('apiKeyRead').checked = true;
    field('apiKeyWrite').checked = false;
    showCreationForm(modal);
  },
  save: submitApiKey,
});

/**
 * The container has to be kept before loading, because the load and the drawing both work on it.
 */
export async function showApiKeys(container: HTMLElement): Promise<void> {
  place = container;
  await loadApiKeys();
}

export async function loadApiKeys(): Promise<void> {
  const answer = await readForManagers<{ keys?: ListedKey[]; documentation_url?: string }>(place, path, {
    refused: 'API access is managed by an admin or manager on this company.',
    failed: 'Could not load API keys',
  });
  // No answer means that the panel is gone or that readForManagers has already put the reason
  // there. Drawing now would replace that reason with the old list.
  if (!answer) return;
  apiKeysCache = answer.keys ?? [];
  documentation = answer.documentation_url ?? '';
  renderApiKeys();
}

export function renderApiKeys(): void {
  if (!place) return;
  // Revoked keys stay in the table but don't count: three keys with one revoked give 2.
  const active = apiKeysCache.filter((key) => !key.revoked_at).length;
  // The foot with the create button stands below the table and the empty state alike. The link
  // text drops the leading protocol, while the link itself keeps it.
  draw(
    place,
    html`${
      apiKeysCache.length === 0
        ? integrationsEmptyState(
            'key',
            'No API keys yet',
            'Create a key to let another system read or write your accounting data. Start with a read-only key — you can always issue a second one with write access when you need it.',
          )
        : html`<div class="table-wrap"><table class="table two-lines"><thead><tr><th>Name</th><th>Key</th><th>Scope</th>
            <th class="roomy">Last used</th><th class="roomy col-quantity">Calls</th><th class="row-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
            <tbody>${apiKeysCache.map(keyRow)}</tbody></table></div>`
    }
      <div class="toolbar access-foot"><span class="text-muted">${
        apiKeysCache.length > 0 ? html`${countOf(active, 'active key')}. ` : nothing
      }Full documentation is at <a href=${documentation} target="_blank" rel="noopener noreferrer">${documentation.replace(/^https?:\/\//, '')}</a></span>
        <span class="spacer"></span><button type="button" class="btn" @click=${openCreateApiKeyModal}>${icon('add')}Create API key</button></div>`,
  );
}

/**
 * Shows only the prefix of a key. A revoked one is muted, bears a badge and has no button, as it
 * cannot be revoked again.
 */
function keyRow({ id, name, key_prefix, scopes, last_used_at, request_count, revoked_at }: ListedKey): TemplateResult {
  return html`<tr class=${revoked_at ? 'text-muted' : ''}>
    <td class="access-name">${name}${revoked_at ? html` <span class="badge">REVOKED</span>` : nothing}</td>
    <td><code>${key_prefix}…</code></td><td>${scopes}</td>
    <td class="roomy">${last_used_at ? formatMoment(last_used_at) : 'never'}</td>
    <td class="roomy col-quantity">${request_count ?? 0}</td>
    <td class="row-actions stays">${
      revoked_at
        ? nothing
        : html`<button type="button" class="btn btn-small" aria-label="Revoke ${name}" @click=${() => revokeApiKey(id, name)}>Revoke</button>`
    }</td></tr>`;
}

export function openCreateApiKeyModal(): Promise<boolean> {
  return openModal('apiKeyModal');
}

/**
 * Checks name and scopes before anything is sent, then creates the key and shows its secret in the
 * same dialog. The list behind it is refreshed meanwhile.
 */
export async function submitApiKey(): Promise<boolean> {
  // A name of nothing but spaces becomes empty here and is refused.
  const name = field('apiKeyName').value.trim();
  if (!name) return complainAbout(field('apiKeyName'), 'Give the key a name so you can recognize it later.');
  // An unticked box gives false, which the filter drops. Read alone is sent as "read", both as
  // "read,write", and none leaves an empty list.
  const scopes = [field('apiKeyRead').checked && 'read', field('apiKeyWrite').checked && 'write'].filter(Boolean);
  if (scopes.length === 0) return complainAbout(field('apiKeyRead'), 'Pick at least one scope.');
  // The secret comes with this one answer. If the request fails, the key may exist all the same,
  // so the error goes to tellLostSecret together with the means to reload the list and advice to
  // revoke such a key.
  const { secret } = await request<{ secret: string }>('POST', path, { name, scopes: scopes.join(',') }).catch(
    (error) =>
      tellLostSecret(
        error,
        loadApiKeys,
        `If the list has a key "${name}" now, nobody has seen it: revoke it and create another one.`,
      ),
  );
  showNotice('API key created', 'success');
  // Not awaited, so that the secret appears without waiting for the list.
  void loadApiKeys();
  return showSecret(modal, `Key "${name}"`, secret, 'Copy it now: it is not shown again.', 'API key copied');
}

/**
 * The user has to confirm before the DELETE is sent.
 */
export async function revokeApiKey(id: number, name: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Revoke API key',
    message: `Revoke "${name}"?\n\nAnything using this key stops working immediately. This cannot be undone — you would need to issue a new key and update whatever was using it.`,
    confirmText: 'Revoke',
    danger: true,
    method: 'DELETE',
    path: `${path}/${id}`,
    done: 'API key revoked',
  });
  // After a cancelled question nothing has changed, so the list is read again only when the key
  // was revoked.
  if (isDone) await loadApiKeys();
}
