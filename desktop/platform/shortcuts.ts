import type { Shortcut } from './platform.ts';

export interface KeyPress {
  key: string;
  control: boolean;
  shift: boolean;
  alt: boolean;
}

/** The place of the shortcut that these keys stand for, or -1. Refers to nothing outside itself: pages run it, too. */
export function findShortcut(shortcuts: readonly Omit<Shortcut, 'run'>[], pressed: KeyPress): number {
  return shortcuts.findIndex(
    ({ keys, control = false, shift = pressed.shift, alt = pressed.alt }) =>
      keys.some((key) => key.toLowerCase() === pressed.key.toLowerCase()) &&
      control === pressed.control &&
      shift === pressed.shift &&
      alt === pressed.alt,
  );
}
