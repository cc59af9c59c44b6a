/** A placeholder of a text: "{name}", "{count, number}" or "{count, plural, one {# player} other {# players}}". */
interface Placeholder {
  /** The name of its value. */
  name: string;
  /** For example "number", "plural" or "select". It is empty for a value that is inserted as it is. */
  kind: string;
  /** A plural counts its value without this number, as in "Ana and 2 others" for 3 people. */
  offset: number;
  /** The texts of a plural or a selection, such as those for "=0", "one" and "other". */
  choices: Map<string, MessagePart[]>;
}
export type MessagePart = string | Placeholder;

/** The beginning of a placeholder, of one of its choices, or of their end. */
const TOKENS = {
  // Brackets that people should see stand in quotes: '{'.
  text: /(?:'[{}]'|[^{}])*/y,
  placeholder: /\{\s*(\w+)\s*(?:,\s*(\w+)\s*,?\s*)?(?:offset:(\d+)\s*)?/y,
  choice: /\s*([^\s{}]+)\s*\{/y,
  end: /\s*\}/y,
};

/** Divides a text into plain texts and placeholders. The texts of plurals are divided in the same way. */
export function parseMessage(text: string): MessagePart[] {
  let position = 0;

  const read = (token: keyof typeof TOKENS): RegExpExecArray | null => {
    const pattern = TOKENS[token];
    pattern.lastIndex = position;
    const match = pattern.exec(text);
    if (match) {
      position = pattern.lastIndex;
    }
    return match;
  };
  const readEnd = () => {
    if (!read('end')) throw new Error(`A bracket is missing at character ${position}`);
  };

  const readParts = (): MessagePart[] => {
    const parts: MessagePart[] = [];
    while (position < text.length && text[position] !== '}') {
      const [plainText = ''] = read('text') ?? [];
      if (plainText) {
        parts.push(plainText.replace(/'([{}])'/g, '$1'));
      }
      if (text[position] === '{') {
        parts.push(readPlaceholder());
      }
    }
    return parts;
  };
  const readPlaceholder = (): Placeholder => {
    const [, name, kind = '', offset = '0'] = read('placeholder') ?? [];
    if (!name) throw new Error(`A placeholder has no name at character ${position}`);

    const choices = new Map<string, MessagePart[]>();
    for (let choice = read('choice'); choice; choice = read('choice')) {
      choices.set(choice[1] as string, readParts());
      readEnd();
    }
    readEnd();
    return { name, kind, offset: Number(offset), choices };
  };

  const parts = readParts();
  if (position < text.length) throw new Error(`There is a bracket too many at character ${position}`);
  return parts;
}

/** Inserts values into a divided text, with numbers as the language writes them. Within a plural, "#" is its `count`. */
export function fillInMessage(
  parts: MessagePart[],
  values: Record<string, unknown>,
  language: string,
  count?: number,
): string {
  const formatNumber = (value: unknown) => new Intl.NumberFormat(language).format(Number(value));

  const fillInPlaceholder = ({ name, kind, offset, choices }: Placeholder): string => {
    if (!(name in values)) throw new Error(`The value of "${name}" is missing`);

    const value = values[name];
    if (kind === 'number') return formatNumber(value);
    if (!choices.size) return String(value ?? '');

    const countedValue = Number(value) - offset;
    const isPlural = kind !== 'select';
    const category = isPlural ? pluralCategory(countedValue, kind, language) : String(value);
    const chosenParts =
      (isPlural && choices.get(`=${value}`)) || choices.get(category) || choices.get('other');
    return fillInMessage(chosenParts ?? [], values, language, isPlural ? countedValue : count);
  };

  return parts
    .map((part) => {
      if (typeof part !== 'string') return fillInPlaceholder(part);
      return count === undefined ? part : part.replaceAll('#', formatNumber(count));
    })
    .join('');
}

function pluralCategory(value: number, kind: string, language: string): string {
  const type = kind === 'selectordinal' ? 'ordinal' : 'cardinal';
  return new Intl.PluralRules(language, { type }).select(value);
}
