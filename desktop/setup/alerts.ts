import { element } from './elements.ts';

type AlertType = 'success' | 'error' | 'info' | 'warning';

const lifetimes: Partial<Record<AlertType, number>> = { success: 5000, info: 3000 };

let hiding: number | undefined;

/** One line for all steps. Errors stay until something else is said. */
export function showAlert(message: string, type: AlertType): void {
  clearTimeout(hiding);
  const line = element('alert');
  line.textContent = message;
  line.className = `notice notice-${type}`;
  const lifetime = lifetimes[type];
  if (lifetime) hiding = window.setTimeout(hideAlert, lifetime);
}

/** For whoever tries again or goes elsewhere. */
export function hideError(): void {
  if (element('alert').classList.contains('notice-error')) hideAlert();
}

function hideAlert(): void {
  element('alert').className = 'notice hidden';
}
