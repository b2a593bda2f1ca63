import type { Page } from 'playwright-core';
import type { Message, MessageAnswer } from '../platform.ts';

const styles = `
  body { margin: 0; padding: 24px; font: 14px/1.5 system-ui, sans-serif; color: #0f172a; }
  h1 { font-size: 15px; margin: 0 0 12px; }
  p { white-space: pre-wrap; margin: 0 0 12px; }
  label { display: block; margin-bottom: 12px; }
  button { font: inherit; margin: 0 8px 8px 0; padding: 6px 16px; }`;

/** Shows the message in this page until a button is pressed. Null when the window is closed instead. */
export async function askInWindow(page: Page, message: Message): Promise<MessageAnswer | null> {
  try {
    return await page.evaluate(showMessage, { message, styles });
  } catch {
    return null;
  }
}

/** Runs in the page. */
function showMessage(content: { message: Message; styles: string }): Promise<MessageAnswer> {
  const { message, styles } = content;
  const add = <Name extends keyof HTMLElementTagNameMap>(parent: Element, name: Name, text = '') => {
    const element = document.createElement(name);
    element.textContent = text;
    parent.append(element);
    return element;
  };
  document.title = message.title;
  document.body.replaceChildren();
  document.body.role = 'alertdialog';
  add(document.body, 'style', styles);
  add(document.body, 'h1', message.title);
  add(document.body, 'p', message.message);
  if (message.detail) add(document.body, 'p', message.detail);
  const checkbox = document.createElement('input');
  checkbox.type = 'checkbox';
  if (message.checkbox) add(document.body, 'label', message.checkbox).prepend(checkbox);
  return new Promise((resolve) => {
    message.buttons.forEach((label, button) => {
      add(document.body, 'button', label).onclick = () => resolve({ button, isChecked: checkbox.checked });
    });
  });
}
