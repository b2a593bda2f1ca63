// For whoever was typing when the session ended: the same user signs in above the page, and goes on where they were.
import { ask, confirmDialog } from '../dialogs.ts';
import { html } from '../draw.ts';
import { postOpenly, withBusyButton } from '../requests/open-request.ts';
import { showMessage } from '../screens.ts';
import type { User } from '../state.ts';
import { getDeviceFingerprint } from './device-id.ts';

export const signInAgainId = 'signInAgainModal';

export interface NewSession {
  token: string;
  user: User;
}

/** Resolves to the new session, or to null when the user gives up what they have typed. */
export function signInAgain({ username }: User, reason: string): Promise<NewSession | null> {
  // Whoever types on without looking must not drop anything: Escape does nothing, and leaving is asked about.
  const question = { id: signInAgainId, title: 'Sign in again', dismissed: null, needsAnswer: true } as const;
  return ask<NewSession | null>(question, (answer, dialog) => {
    const send = async (event: SubmitEvent) => {
      event.preventDefault();
      const { password } = Object.fromEntries(new FormData(event.currentTarget as HTMLFormElement));
      const device = getDeviceFingerprint();
      const headers = device ? { 'x-device-fingerprint': device } : undefined;
      await withBusyButton(event.currentTarget as HTMLFormElement, 'Signing in...', async () => {
        try {
          const session = await postOpenly('/api/login', { username, password }, { headers });
          // Another window may have signed in meanwhile, which closes this question.
          if (dialog().isConnected) answer(session);
        } catch (error) {
          showMessage('signInAgainMessage', (error as Error).message, 'error');
        }
      });
    };
    const leave = async () => {
      const agrees = await confirmDialog({
        title: 'Sign out',
        message: 'What you have not saved yet will be lost.',
        confirmText: 'Sign out',
        danger: true,
      });
      if (agrees && dialog().isConnected) answer(null);
    };
    return {
      body: html`<form id="signInAgainForm" class="stack" @submit=${send}>
        <p class="dialog-message" tabindex="-1" autofocus>${reason}</p>
        <p>What you were entering is still here. Sign in to go on with it.</p>
        <div id="signInAgainMessage"></div>
        <label class="field"><span>Username</span>
          <input class="form-input" autocomplete="username" value=${username} readonly tabindex="-1"></label>
        <label class="field"><span>Password</span>
          <input class="form-input" name="password" type="password" autocomplete="current-password" required></label>
      </form>`,
      footer: html`<button type="button" class="btn btn-quiet" @click=${leave}>Sign out</button>
        <span class="spacer"></span>
        <button type="submit" class="btn btn-primary" form="signInAgainForm">Sign in</button>`,
    };
  });
}
