// Connecting a store with the code that its marketplace shows after the program was installed there.
import { html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import type { Marketplace } from '../common/integrations.ts';
import { integrationsChanged } from './changes.ts';

/**
 * Set at each opening, because claim is called without arguments and needs to know which service
 * the dialog stands for.
 */
let opened = { slug: '', name: '' };

const modal = mountModal({
  id: 'integrationClaimModal',
  title: 'Connect',
  size: 'small',
  body: html`<ol class="stack"><li><p id="integrationClaimStep"></p>
        <a class="btn" id="integrationClaimListing" target="_blank" rel="noopener noreferrer">${icon('window')}Open the listing</a></li>
      <li><label class="field"><span id="integrationClaimLabel"></span><input class="form-input" id="integrationClaimCode"
        placeholder="ABCDE-12345" autocomplete="off" spellcheck="false" autocapitalize="characters" required autofocus></label></li></ol>`,
  saveText: 'Connect',
  // Fills the shared dialog anew for each marketplace and empties the code, so that nothing of the
  // previous service remains. Without a first step in the listing its text stays blank.
  onOpen: (slug: string, name: string, { store_name, listing_url, step1 = '' }: Marketplace) => {
    opened = { slug, name };
    modal.querySelector('.modal-title')!.textContent = `Connect ${name}`;
    document.getElementById('integrationClaimStep')!.textContent = step1;
    document.getElementById('integrationClaimLabel')!.textContent = `Code that your ${store_name} shows`;
    document.getElementById('integrationClaimListing')!.setAttribute('href', listing_url);
    field('integrationClaimCode').value = '';
  },
  save: claim,
});

/**
 * The arguments reach onOpen in this order, so both have to change together.
 */
export function connectWithCode(slug: string, name: string, marketplace: Marketplace): Promise<boolean> {
  return openModal('integrationClaimModal', slug, name, marketplace);
}

async function claim(): Promise<boolean> {
  const code = field('integrationClaimCode');
  const claim_code = normalizeCode(code.value);
  // Nothing is sent for a malformed code; the complaint stands at the field.
  if (!claim_code) {
    complainAbout(code, 'That code does not look right. It is 10 characters, like ABCDE-12345.');
    return false;
  }
  // Taken before the request, so that the closing message names the same service even if the
  // dialog is opened for another one meanwhile.
  const { slug, name } = opened;
  showNotice(`Connecting ${name}…`, 'info');
  // A failed request throws here, so neither the success notice nor the announcement follows.
  await request('POST', `/api/integrations/claim/${slug}`, { claim_code });
  showNotice(`${name} connected. Recording orders and refunds from now on.`, 'success');
  await integrationsChanged();
  return true;
}

/** As the provider shows it, whatever was typed or pasted around its ten characters; null for anything else. */
function normalizeCode(typed: string): string | null {
  // " abcde 12345 " becomes "ABCDE12345" and then "ABCDE-12345". With nine characters left, as in
  // "ABCDE-1234", the result is null.
  const code = typed.toUpperCase().replace(/[^A-Z0-9]/g, '');
  return code.length === 10 ? `${code.slice(0, 5)}-${code.slice(5)}` : null;
}
