// Lists of templates follow what other screens do to them.
const listeners = new Set<() => void>();

export function onTemplatesChanged(listener: () => void): void {
  listeners.add(listener);
}

export function templatesChanged(): void {
  for (const listener of listeners) listener();
}
