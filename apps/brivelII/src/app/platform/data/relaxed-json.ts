/**
 * Parses JSON, also if it was written by hand with single quotes, unquoted keys or trailing commas. Returns undefined
 * for invalid text. It never runs code.
 */
export function parseRelaxedJson(text: string): unknown {
  const parser = new RelaxedJsonParser(text);
  try {
    const value = parser.parseValue();
    return parser.isAtEnd ? value : undefined;
  } catch {
    return undefined;
  }
}

const LITERALS = new Map<string, unknown>([
  ['true', true],
  ['false', false],
  ['null', null],
]);
/** The characters that a letter stands for after a backslash. */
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
    const fields = this.parseList(() => this.parseField(), /\}/y);
    return Object.fromEntries(fields);
  }

  private parseField(): [name: string, value: unknown] {
    const name = this.parseString() ?? this.takeMatch(/[\w$]+/y) ?? rejectText();
    // This name could change the object's prototype.
    const isDangerous = name === '__proto__';
    const hasColon = !!this.takeMatch(/:/y);
    if (isDangerous || !hasColon) {
      rejectText();
    }
    return [name, this.parseValue()];
  }

  private parseList<T>(parseItem: () => T, endPattern: RegExp): T[] {
    const items: T[] = [];
    while (!this.takeMatch(endPattern)) {
      items.push(parseItem());
      const hasComma = !!this.takeMatch(/,/y);
      if (!hasComma) {
        // The list has to end here.
        return this.takeMatch(endPattern) ? items : rejectText();
      }
    }
    return items;
  }

  /** Returns undefined if there is no text in quotes at the current position. */
  private parseString(): string | undefined {
    const quotedText = this.takeMatch(/"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'/sy);
    const unescape = (_: string, hexCode?: string, character = '') => {
      if (hexCode) return String.fromCharCode(parseInt(hexCode, 16));
      return ESCAPED_CHARACTERS[character] ?? character;
    };
    return quotedText?.slice(1, -1).replace(/\\(?:u([\da-f]{4})|(.))/gis, unescape);
  }

  /** Skips spaces, and returns the text that matches the pattern at the current position. */
  private takeMatch(pattern: RegExp): string | undefined {
    while (/\s/.test(this.text.charAt(this.position))) {
      this.position++;
    }
    pattern.lastIndex = this.position;
    const [match] = pattern.exec(this.text) ?? [];
    this.position += match?.length ?? 0;
    return match;
  }
}

function rejectText(): never {
  throw new Error('The text is no valid JSON');
}
