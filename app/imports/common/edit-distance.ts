// How many letters have to change for one text to become another.

/** The least number of inserted, deleted and replaced characters; any number above `most` once it can't be that few. */
export function editDistance(one: string, other: string, most = Number.POSITIVE_INFINITY): number {
  const [short, long] = one.length <= other.length ? [one, other] : [other, one];
  if (long.length - short.length > most) return most + 1;
  let row = new Uint16Array(short.length + 1).map((_, place) => place);
  let next = new Uint16Array(short.length + 1);
  for (let place = 1; place <= long.length; place++) {
    const character = long.charCodeAt(place - 1);
    let least = place;
    next[0] = place;
    for (let column = 1; column <= short.length; column++) {
      const replaced = row[column - 1]! + (short.charCodeAt(column - 1) === character ? 0 : 1);
      const changed = Math.min(row[column]!, next[column - 1]!) + 1;
      const cost = Math.min(replaced, changed);
      next[column] = cost;
      least = Math.min(least, cost);
    }
    if (least > most) return most + 1;
    [row, next] = [next, row];
  }
  return row[short.length]!;
}
