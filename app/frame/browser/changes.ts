// What one screen changes and others show: whoever changes it tells so, and lists and views listen to read it anew. So none of
// them has to know the others.

export interface Changes<Detail> {
  tell(detail: Detail): void;
  /** Answers a function that ends the listening. */
  listen(listener: (detail: Detail) => unknown): () => void;
}

/** `export const { tell: tripsChanged, listen: onTripsChanged } = changes();` */
export function changes<Detail = void>(): Changes<Detail> {
  const listeners = new Set<(detail: Detail) => unknown>();
  return {
    tell(detail) {
      for (const listener of [...listeners]) listener(detail);
    },
    listen(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
