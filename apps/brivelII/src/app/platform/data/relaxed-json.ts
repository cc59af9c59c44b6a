/**
 * Parses JSON, also if it was written by hand with single quotes, unquoted keys or trailing commas. Returns undefined
 * for invalid text. It never runs code.
 */
export function parseRelaxedJson(text: string): unknown {
  const reader = new Reader(text);
  try {
    const value = reader.value();
    return reader.isAtEnd ? value : undefined;
  } catch {
    return undefined;
  }
}

const words = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
]);
const escapes: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' };

class Reader {
  private at = 0;

  constructor(private readonly text: string) {}

  get isAtEnd(): boolean {
    return !this.take(/\S/y);
  }

  value(): unknown {
    if (this.take(/\{/y)) return this.record();
    if (this.take(/\[/y)) return this.list(() => this.value(), /\]/y);

    const text = this.quoted();
    if (text !== undefined) return text;

    const word = this.take(/-?[\w.+-]+/y) ?? fail();
    if (words.has(word)) return words.get(word);

    const number = Number(word);
    return Number.isNaN(number) ? fail() : number;
  }

  private record(): Record<string, unknown> {
    const fields = this.list((): [string, unknown] => {
      const name = this.quoted() ?? this.take(/[\w$]+/y) ?? fail();
      // This key could change the object's prototype.
      if (name === '__proto__' || !this.take(/:/y)) {
        fail();
      }
      return [name, this.value()];
    }, /\}/y);
    return Object.fromEntries(fields);
  }

  private list<T>(one: () => T, end: RegExp): T[] {
    const values: T[] = [];
    while (!this.take(end)) {
      values.push(one());
      if (!this.take(/,/y)) return this.take(end) ? values : fail();
    }
    return values;
  }

  private quoted(): string | undefined {
    const text = this.take(/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/sy);
    return text
      ?.slice(1, -1)
      .replace(/\\(?:u([\da-f]{4})|(.))/gis, (_, code?: string, sign = '') =>
        code ? String.fromCharCode(parseInt(code, 16)) : (escapes[sign] ?? sign),
      );
  }

  /** Skips spaces, and returns the text that matches the pattern at the current position. */
  private take(pattern: RegExp): string | undefined {
    while (/\s/.test(this.text.charAt(this.at))) {
      this.at++;
    }
    pattern.lastIndex = this.at;
    const [found] = pattern.exec(this.text) ?? [];
    this.at += found?.length ?? 0;
    return found;
  }
}

function fail(): never {
  throw new Error('This is no data');
}
