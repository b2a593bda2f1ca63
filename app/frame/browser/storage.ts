// The browser's storage, which may be full or switched off: nothing here throws.

/** The text under the key, or null. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch (error) {
    console.error('Storage get error:', key, error);
    return null;
  }
}

/** Stores the text; null removes the key. Answers whether that worked. */
export function writeStored(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch (error) {
    console.error('Storage set error:', key, error);
    return false;
  }
}

/**
 * What belongs to a window, such as its company: windows that are open don't follow each other, and a new one begins with
 * what was stored last.
 */
export const windowStorage = {
  read(key: string): string | null {
    try {
      return sessionStorage.getItem(key) ?? readStored(key);
    } catch {
      return readStored(key);
    }
  },

  write(key: string, text: string | null): void {
    writeStored(key, text);
    attempt('Storage set error:', () =>
      text === null ? sessionStorage.removeItem(key) : sessionStorage.setItem(key, text),
    );
  },
};

/** JSON values under plain keys. */
export const storage = {
  get(key: string, defaultValue: unknown = null): any {
    const text = readStored(key);
    if (!text) return defaultValue;
    try {
      return JSON.parse(text);
    } catch (error) {
      console.error('Storage get error:', key, error);
      return defaultValue;
    }
  },

  set(key: string, value: unknown): boolean {
    return writeStored(key, JSON.stringify(value));
  },

  remove(key: string): boolean {
    return attempt('Storage remove error:', () => localStorage.removeItem(key));
  },

  clear(): boolean {
    return attempt('Storage clear error:', () => localStorage.clear());
  },

  has(key: string): boolean {
    return readStored(key) !== null;
  },
};

function attempt(failure: string, work: () => void): boolean {
  try {
    work();
    return true;
  } catch (error) {
    console.error(failure, error);
    return false;
  }
}
