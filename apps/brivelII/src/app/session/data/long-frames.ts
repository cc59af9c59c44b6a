/** A longer text takes the browser so long to hand over and to read that the screen would notice. */
export const LONG_TEXT = 50_000;
const PART = 100_000;

/** What a long text says, in pieces that are read one by one: first all but the rows of its lists, then those. */
export type FramePart =
  { frame: string; isLast: boolean } | { path: string[]; rows: string; isLast: boolean };

type Fields = Record<string, unknown>;

/** Undefined for a text that is no record. */
export function toParts(text: string): FramePart[] | undefined {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(frame)) return undefined;

  const parts: FramePart[] = [];
  for (const path of [[], ['responseData'], ['broadcastData']]) {
    const holder = at(frame, path);
    if (!isRecord(holder)) continue;
    for (const [name, list] of Object.entries(holder)) {
      if (!Array.isArray(list)) continue;
      for (const rows of inPieces(list)) {
        parts.push({ path: [...path, name], rows, isLast: false });
      }
      holder[name] = [];
    }
  }
  parts.unshift({ frame: JSON.stringify(frame), isLast: false });
  (parts.at(-1) as FramePart).isLast = true;
  return parts;
}

/** Puts the pieces of one text after the other together again. */
export class FrameReader {
  private frame: Fields = {};

  /** The whole, with its last piece. */
  read(part: FramePart): Fields | undefined {
    if ('frame' in part) {
      this.frame = JSON.parse(part.frame);
    } else {
      const list = at(this.frame, part.path) as unknown[];
      for (const row of JSON.parse(part.rows)) {
        list.push(row);
      }
    }
    return part.isLast ? this.frame : undefined;
  }
}

function inPieces(list: unknown[]): string[] {
  const pieces: string[] = [];
  let rows: string[] = [];
  let length = 0;
  for (const row of list) {
    const text = JSON.stringify(row);
    rows.push(text);
    length += text.length;
    if (length < PART) continue;
    pieces.push(`[${rows.join()}]`);
    rows = [];
    length = 0;
  }
  if (rows.length) {
    pieces.push(`[${rows.join()}]`);
  }
  return pieces;
}

function at(frame: Fields, path: string[]): unknown {
  return path.reduce<unknown>((holder, name) => (holder as Fields)[name], frame);
}

function isRecord(value: unknown): value is Fields {
  return !!value && typeof value === 'object' && !Array.isArray(value);
}
