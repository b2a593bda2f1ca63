// A message to support from somebody who can't sign in. It goes straight to the support service, without a session.
import { appVersion, branding, supportServiceUrl } from '../branding.ts';
import { html } from '../draw.ts';
import { field } from '../form.ts';
import { writeToSupport } from '../health/service-notices.ts';
import { mountModal, openModal } from '../modal.ts';
import { postOpenly, withBusyButton } from '../requests/open-request.ts';
import { showMessage } from '../screens.ts';
import { readStored } from '../storage.ts';

/**
 * The element is kept because showForm searches in it and its dataset carries the context from
 * opening to sending. The name attributes of the fields become the keys of the request, so
 * renaming one changes what the service receives.
 */
const modal = mountModal({
  id: 'contactSupportModal',
  title: 'Contact support',
  size: 'small',
  body: html`<form id="contactSupportForm" class="stack" data-unguarded @submit=${sendMessage}>
      <label class="field"><span>Your name</span>
        <input id="contactSupportName" name="contact_name" class="form-input" autocomplete="name"></label>
      <label class="field"><span>Email</span>
        <input id="contactSupportEmail" name="contact_email" class="form-input" type="email" autocomplete="email"
          required></label>
      <label class="field"><span>How can we help?</span>
        <textarea id="contactSupportMessage" name="description" class="form-input" rows="5" required></textarea></label>
    </form>
    <div id="contactSupportError"></div>
    <div id="contactSupportSuccess"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="submit" class="btn btn-primary" form="contactSupportForm">Send message</button>`,
});

/**
 * Brings the dialog back to its start, since an earlier message may have left the form hidden and
 * the thanks on show. The description is emptied, while name and email stay for a second message.
 */
export async function showContactSupportModal(context = 'lockout'): Promise<void> {
  modal.dataset.context = context;
  showForm(true);
  showMessage('contactSupportError', null);
  showMessage('contactSupportSuccess', null);
  field('contactSupportMessage').value = '';
  const address = knownAddress();
  if (address.includes('@')) field('contactSupportEmail').value = address;
  // Without a support service there is nothing to send to. This must follow the lines above, which
  // show the form and clear the message that it sets.
  if (!supportServiceUrl()) showAddressOnly();
  await openModal('contactSupportModal');
}

/** What was typed into the forms behind the dialog, else the address that this browser knows. */
function knownAddress(): string {
  // A form that hasn't been drawn has no field, which gives undefined instead of an error. The
  // find then skips undefined and empty strings alike, so the sign-in form comes before the
  // registration form, and both before the stored address.
  const typed = ['loginUsername', 'regEmail'].map((id) => field(id)?.value.trim());
  return [...typed, readStored('lastKnownEmail')].find(Boolean) ?? '';
}

function showAddressOnly(): void {
  showForm(false);
  showMessage('contactSupportSuccess', writeToSupport());
}

async function sendMessage(event: SubmitEvent): Promise<void> {
  event.preventDefault();
  const form = event.currentTarget as HTMLFormElement;
  await withBusyButton(form, 'Sending...', async () => {
    try {
      // The form's fields are spread first, so subject, category and version would win over a
      // field of the same name. With the default context the subject reads "Help with signing in
      // (lockout)".
      await postOpenly(
        `${supportServiceUrl()}/api/bug-reports`,
        {
          ...Object.fromEntries(new FormData(form)),
          subject: `Help with signing in (${modal.dataset.context})`,
          category: modal.dataset.context,
          app_version: appVersion(),
        },
        { failure: 'Your message could not be sent.' },
      );
      // The thanks stand outside the form and remain visible when it is hidden. With the form
      // gone, the same message can't be sent twice.
      showForm(false);
      showMessage('contactSupportSuccess', 'Thank you. We have your message and will answer by email.', 'success');
    } catch (error) {
      // On a failure the form stays as it was, and the user is given another way to reach support.
      const { supportEmail } = branding().company;
      showMessage('contactSupportError', `${(error as Error).message} You can also write to ${supportEmail}.`, 'error');
    }
  });
}

/**
 * The submit button is in the footer, outside the form, so it has to be hidden separately.
 */
function showForm(isShown: boolean): void {
  modal.querySelector('form')!.classList.toggle('hidden', !isShown);
  modal.querySelector('[type="submit"]')!.classList.toggle('hidden', !isShown);
}
