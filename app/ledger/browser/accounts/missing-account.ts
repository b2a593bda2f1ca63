// Whoever misses an account in a field adds it there, without leaving the form around it.

const command = '__addAccount';

interface NewAccount {
  /** What kind of account the field mostly holds. */
  type?: string;
  /** Leads on in the form once the account is chosen. */
  goOn(): unknown;
}

/** Has a picker offer "+ Add account…". Until the new account is there, the field keeps the one that it had. */
export function offerNewAccount(select: HTMLSelectElement, options: NewAccount): void {
  select.add(new Option('+ Add account…', command));
  let chosen = '';
  select.addEventListener('browse', () => {
    chosen = select.value;
  });
  select.addEventListener('change', (event) => {
    if (select.value !== command) {
      chosen = select.value;
      return;
    }
    // The form has no new choice yet.
    event.stopPropagation();
    const typed = select.parentElement!.querySelector<HTMLInputElement>('.cs-combo')!.value;
    select.value = chosen;
    void addAccountFor(select, options, chosen === '' ? typed : '');
  });
}

/** Opens the form for a new account and chooses the account in the field. */
export async function addAccountFor(select: HTMLSelectElement, { type, goOn }: NewAccount, name = ''): Promise<void> {
  const { openNewAccountModal } = await import('./account-form.ts');
  await openNewAccountModal({
    name,
    type,
    onCreated: (id) => {
      goOn();
      select.value = String(id);
      select.dispatchEvent(new Event('change', { bubbles: true }));
    },
  });
}
