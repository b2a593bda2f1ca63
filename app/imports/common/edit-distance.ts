// How many letters have to change for one text to become another.

/** Answers the least number of inserted, deleted and replaced characters; any number above `most` once it can't be that few. */
export type DistanceTo = (other: string, most?: number) => number;

/** Prepared for one text, since it is mostly compared with thousands. */
export function distanceFrom(text: string): DistanceTo {
  const compare = text.length > 0 && text.length <= 32 ? compareBits(text) : compareRows(text);
  return (other, most = Number.POSITIVE_INFINITY) =>
    Math.abs(other.length - text.length) > most ? most + 1 : compare(other, most);
}

/**
 * Myers' algorithm: a whole column of the usual table at once. Two neighbours in it differ by one at most, so a bit says
 * where the next is higher, and another where it is lower.
 */
function compareBits(text: string): (other: string) => number {
  const latin = new Int32Array(256);
  const others = new Map<number, number>();
  for (let place = 0; place < text.length; place++) {
    const code = text.charCodeAt(place);
    if (code < 256) latin[code]! |= 1 << place;
    else others.set(code, (others.get(code) ?? 0) | (1 << place));
  }
  const last = 1 << (text.length - 1);
  return (other) => {
    let higher = -1;
    let lower = 0;
    let distance = text.length;
    for (let place = 0; place < other.length; place++) {
      const code = other.charCodeAt(place);
      const same = (code < 256 ? latin[code]! : (others.get(code) ?? 0)) | lower;
      const unchanged = ((((same & higher) + higher) | 0) ^ higher) | same;
      let rising = lower | ~(unchanged | higher);
      const falling = higher & unchanged;
      if (rising & last) distance += 1;
      else if (falling & last) distance -= 1;
      rising = (rising << 1) | 1;
      higher = (falling << 1) | ~(same | rising);
      lower = rising & same;
    }
    return distance;
  };
}

function compareRows(text: string): (other: string, most: number) => number {
  return (other, most) => {
    let row = new Uint16Array(text.length + 1).map((_, place) => place);
    let next = new Uint16Array(text.length + 1);
    for (let place = 1; place <= other.length; place++) {
      const character = other.charCodeAt(place - 1);
      let least = place;
      next[0] = place;
      for (let column = 1; column <= text.length; column++) {
        const replaced = row[column - 1]! + (text.charCodeAt(column - 1) === character ? 0 : 1);
        const changed = Math.min(row[column]!, next[column - 1]!) + 1;
        const cost = Math.min(replaced, changed);
        next[column] = cost;
        least = Math.min(least, cost);
      }
      if (least > most) return most + 1;
      [row, next] = [next, row];
    }
    return row[text.length]!;
  };
}
