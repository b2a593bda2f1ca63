// Somebody who keeps the books of the company on screen by keyboard alone. Dates are typed as on paper, 'MMDDYYYY', and
// accounts as their names begin.
import type { Locator, Page } from 'playwright-core';

export type JournalLine = [account: string, debit?: string, credit?: string];
export type TransferEntry = [date: string, amount: string, from: string, to: string, memo: string];
export type RegisterEntry = [date: string, memo: string, payment: string, deposit: string, account: string];

export function bookkeeperAt(page: Page) {
  const { keyboard } = page;

  async function press(...keys: string[]): Promise<void> {
    for (const key of keys) await keyboard.press(key);
  }

  /** As fast typists do it, the next key goes down before the last one is up. That saves most of the time. */
  async function type(text: string): Promise<void> {
    await Promise.all([...text].map((key) => keyboard.press(key)));
  }

  /** Types into one field after the other; an empty text passes over its field. */
  async function typeFields(...texts: string[]): Promise<void> {
    for (const [index, text] of texts.entries()) {
      if (index > 0) await press('Tab');
      await type(text);
    }
  }

  /** Opens a form by the button, and goes on once its first field has the focus. */
  async function openForm(button: string, firstField: string): Promise<void> {
    await page.getByRole('button', { name: button, exact: true }).first().press('Enter');
    await page.locator(`${firstField}:focus`).waitFor();
  }

  async function openFromNewMenu(item: string, firstField: string): Promise<void> {
    await page.getByRole('button', { name: 'New', exact: true }).press('Enter');
    await openForm(item, firstField);
  }

  /** Saves the form on screen, which stays open when that fails. */
  async function save(): Promise<void> {
    await press('Enter');
    await page.locator('.modal:visible').waitFor({ state: 'hidden' });
  }

  async function fillTransfer(...[date, amount, from, to, memo]: TransferEntry): Promise<void> {
    await openFromNewMenu('Transfer', '#transferDate');
    await typeFields(date, amount, from, to, '', memo);
  }

  return {
    press,
    typeFields,
    save,
    fillTransfer,

    /** Goes to a view by its link. */
    async open(view: string): Promise<void> {
      await page.getByRole('link', { name: view, exact: true }).first().press('Enter');
      await page.locator('.content-title:focus', { hasText: view }).waitFor();
    },

    /** Opens what a row of a list stands for. */
    async edit(row: Locator, firstField: string): Promise<void> {
      await row.press('Enter');
      await page.locator(`${firstField}:focus`).waitFor();
    },

    async addAccount(name: string, type: string, number: string, parent = ''): Promise<void> {
      await openForm('New account', '#accountName');
      await typeFields(name, '');
      // Letters typed this fast would belong to those of the account before.
      await page.locator(':focus').selectOption(type);
      await typeFields('', number, '', parent);
      await save();
    },

    /** A last line without an amount takes the one that is missing. */
    async postJournalEntry(date: string, description: string, ...lines: JournalLine[]): Promise<void> {
      await openFromNewMenu('Journal entry', '#journalDate');
      await typeFields(date, '', description, '');
      for (const [account, debit = '', credit = ''] of lines) {
        await press('Tab');
        await typeFields(account, debit, credit, '');
      }
      await save();
    },

    async transfer(...entry: TransferEntry): Promise<void> {
      await fillTransfer(...entry);
      await save();
    },

    /** From a template of the list of transactions. */
    async enterQuickly(template: string, date: string, amount: string, debited: string, credited: string) {
      await openForm(template, '#enhancedTransactionDate');
      await typeFields(date, '', '', '', '', debited, amount, '', '', '', credited, '');
      await save();
    },

    /** Finds the account in the chart, which has to be on screen. */
    async openRegister(account: string): Promise<void> {
      await page.getByRole('searchbox', { name: 'Search accounts' }).press('ControlOrMeta+A');
      await type(account);
      await press('Enter', 'Enter');
      await page.getByRole('heading', { name: account, level: 1 }).waitFor();
      await page.locator('.excel-edit-payee:focus').waitFor();
    },

    /** Types one entry after the other below the open register's lines, without waiting until the last one is saved. */
    async enterInRegister(entries: readonly RegisterEntry[]): Promise<void> {
      for (const [date, memo, payment, deposit, account] of entries) {
        await press('Shift+Tab');
        await typeFields(date, '', '', '', memo, payment, deposit, account);
        await press('Enter');
      }
    },
  };
}
