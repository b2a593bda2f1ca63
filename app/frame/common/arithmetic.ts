// Exact arithmetic for amount fields: + - * / and ** with signs and parentheses, on fractions of whole numbers.

/** The denominator is above 0. */
export interface Fraction {
  numerator: bigint;
  denominator: bigint;
}

/** Longer than any sum a person types, short enough that no input keeps the page busy. */
const longestExpression = 200;
const largestExponent = 64n;

/** The value of an expression without blanks, or null when it isn't one or has no finite value. */
export function calculate(expression: string): Fraction | null {
  if (expression.length > longestExpression) return null;
  const tokens = expression.match(/\*\*|[-+*/()]|[\d.]+|./g) ?? [];
  const reader = new Reader(tokens);
  const value = reader.sum();
  return value && reader.atEnd() ? value : null;
}

/** The exact value of a decimal number such as '-12.50' or '1e-7'. */
export function fractionOfDecimal(text: string): Fraction | null {
  const match = /^([-+]?)(\d*)\.?(\d*)(?:[eE]([-+]?\d{1,3}))?$/.exec(text);
  if (!match || !(match[2] || match[3])) return null;
  const [, sign, whole = '', decimals = '', exponent = '0'] = match;
  const digits = BigInt(`${whole}${decimals}`) * (sign === '-' ? -1n : 1n);
  const places = decimals.length - Number(exponent);
  return places > 0
    ? { numerator: digits, denominator: 10n ** BigInt(places) }
    : { numerator: digits * 10n ** BigInt(-places), denominator: 1n };
}

/** Reads by falling precedence: sums, products, signs, powers, then numbers and parentheses. */
class Reader {
  private position = 0;
  private readonly tokens: readonly string[];

  constructor(tokens: readonly string[]) {
    this.tokens = tokens;
  }

  atEnd(): boolean {
    return this.position === this.tokens.length;
  }

  sum(): Fraction | null {
    let value = this.product();
    for (let sign = this.take('+', '-'); value && sign; sign = this.take('+', '-')) {
      const next = this.product();
      value = next && add(value, sign === '-' ? negate(next) : next);
    }
    return value;
  }

  private product(): Fraction | null {
    let value = this.signed();
    for (let sign = this.take('*', '/'); value && sign; sign = this.take('*', '/')) {
      const next = this.signed();
      value = next && (sign === '*' ? multiply(value, next) : divide(value, next));
    }
    return value;
  }

  private signed(): Fraction | null {
    const sign = this.take('+', '-');
    if (!sign) return this.power();
    const value = /^[-+]$/.test(this.tokens[this.position] ?? '') ? this.signed() : this.operand();
    // -2**2 is 4 to some and -4 to others, so it is neither.
    if (!value || this.tokens[this.position] === '**') return null;
    return sign === '-' ? negate(value) : value;
  }

  private power(): Fraction | null {
    const base = this.operand();
    if (!base || !this.take('**')) return base;
    const sign = this.take('+', '-');
    const exponent = this.power();
    return exponent && raise(base, sign === '-' ? negate(exponent) : exponent);
  }

  private operand(): Fraction | null {
    if (this.take('(')) {
      const value = this.sum();
      return value && this.take(')') ? value : null;
    }
    const number = this.tokens[this.position] ?? '';
    if (!/^[\d.]+$/.test(number)) return null;
    this.position += 1;
    return fractionOfDecimal(number);
  }

  private take(...choices: string[]): string | undefined {
    const token = this.tokens[this.position];
    if (token === undefined || !choices.includes(token)) return undefined;
    this.position += 1;
    return token;
  }
}

const negate = (value: Fraction): Fraction => ({ numerator: -value.numerator, denominator: value.denominator });

const add = (a: Fraction, b: Fraction): Fraction => ({
  numerator: a.numerator * b.denominator + b.numerator * a.denominator,
  denominator: a.denominator * b.denominator,
});

const multiply = (a: Fraction, b: Fraction): Fraction => ({
  numerator: a.numerator * b.numerator,
  denominator: a.denominator * b.denominator,
});

function divide(a: Fraction, b: Fraction): Fraction | null {
  if (b.numerator === 0n) return null;
  const sign = b.numerator < 0n ? -1n : 1n;
  return { numerator: a.numerator * b.denominator * sign, denominator: a.denominator * b.numerator * sign };
}

/** Whole exponents only: a root has no exact value. */
function raise(base: Fraction, exponent: Fraction): Fraction | null {
  if (exponent.numerator % exponent.denominator !== 0n) return null;
  const times = exponent.numerator / exponent.denominator;
  const size = times < 0n ? -times : times;
  if (size > largestExponent) return null;
  const power = { numerator: base.numerator ** size, denominator: base.denominator ** size };
  return times < 0n ? divide({ numerator: 1n, denominator: 1n }, power) : power;
}
