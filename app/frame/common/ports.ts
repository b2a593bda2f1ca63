// Apart from the other rules for fields, since the desktop program has no use for their calendar.

export function isEmptyField(value: unknown): boolean {
  return value === undefined || value === null || value === '';
}

/** An empty one stands for the usual port. */
export function validatePort(value: unknown): boolean {
  const port = Number(value);
  return isEmptyField(value) || (Number.isInteger(port) && port > 0 && port < 65_536);
}
