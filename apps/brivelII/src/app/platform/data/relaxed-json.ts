/**
 * Parses JSON, also if it was written by hand with single quotes, unquoted keys or trailing commas. Returns undefined
 * for invalid text. It never runs code.
 */
export function parseRelaxedJson(text: string): unknown {
  const reader = new RelaxedJsonParser(text);
  try {
    const value = reader.parseValue();
    return reader.isAtEnd ? value : undefined;
  } catch {
    return undefined;
  }
}

const LITERALS = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
]);
const ESCAPED_CHARACTERS: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' };

class RelaxedJsonParser {
  private position = 0;

  constructor(private readonly text: string) {}

  get isAtEnd(): boolean {
    return !this.takeMatch(/\S/y);
  }

  parseValue(): unknown {
    if (this.takeMatch(/\{/y)) return this.parseObject();
    if (this.takeMatch(/\[/y)) return this.parseList(() => this.parseValue(), /\]/y);

    const text = this.parseString();
    if (text !== undefined) return text;

    const word = this.takeMatch(/-?[\w.+-]+/y) ?? rejectText();
    if (LITERALS.has(word)) return LITERALS.get(word);

    const number = Number(word);
    return Number.isNaN(number) ? rejectText() : number;
  }

  private parseObject(): Record<string, unknown> {
    const fields = this.parseList((): [string, unknown] => {
      const name = this.parseString() ?? this.takeMatch(/[\w$]+/y) ?? rejectText();
      // This key could change the object's prototype.
      if (name === '__proto__' || !this.takeMatch(/:/y)) {
        rejectText();
      }
      return [name, this.parseValue()];
    }, /\}/y);
    return Object.fromEntries(fields);
  }

  private parseList<T>(one: () => T, end: RegExp): T[] {
    const values: T[] = [];
    while (!this.takeMatch(end)) {
      values.push(one());
      if (!this.takeMatch(/,/y)) return this.takeMatch(end) ? values : rejectText();
    }
    return values;
  }

  private parseString(): string | undefined {
    const text = this.takeMatch(/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/sy);
    return text
      ?.slice(1, -1)
      .replace(/\\(?:u([\da-f]{4})|(.))/gis, (_, code?: string, sign = '') =>
        code ? String.fromCharCode(parseInt(code, 16)) : (ESCAPED_CHARACTERS[sign] ?? sign),
      );
  }

  /** Skips spaces, and returns the text that matches the pattern at the current position. */
  private takeMatch(pattern: RegExp): string | undefined {
    while (/\s/.test(this.text.charAt(this.position))) {
      this.position++;
    }
    pattern.lastIndex = this.position;
    const [found] = pattern.exec(this.text) ?? [];
    this.position += found?.length ?? 0;
    return found;
  }
}

function rejectText(): never {
  throw new Error('This is no data');
}
