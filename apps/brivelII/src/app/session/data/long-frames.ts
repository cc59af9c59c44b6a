/** Longer messages are split into parts. Otherwise the screen would freeze while the browser parses them. */
export const MAX_UNSPLIT_LENGTH = 50_000;
const PART_LENGTH = 100_000;

/**
 * A part of a long message. The first part has everything except the rows of the lists, and the others have these rows.
 */
export type FramePart =
  { frame: string; isLast: boolean } | { path: string[]; rows: string; isLast: boolean };

type Fields = Record<string, unknown>;

/** Splits a message. Returns undefined if it isn't a JSON object. */
export function splitFrame(text: string): FramePart[] | undefined {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!isRecord(frame)) return undefined;

  const parts: FramePart[] = [];
  for (const path of [[], ['responseData'], ['broadcastData']]) {
    const holder = valueAt(frame, path);
    if (!isRecord(holder)) continue;
    for (const [name, list] of Object.entries(holder)) {
      if (!Array.isArray(list)) continue;
      for (const rows of rowsInParts(list)) {
        parts.push({ path: [...path, name], rows, isLast: false });
      }
      holder[name] = [];
    }
  }
  parts.unshift({ frame: JSON.stringify(frame), isLast: false });
  (parts.at(-1) as FramePart).isLast = true;
  return parts;
}

/** Joins the parts of a message. All parts of one message have to come before those of the next. */
export class FrameJoiner {
  private frame: Fields = {};

  /** Returns the whole message with its last part, and undefined before. */
  addPart(part: FramePart): Fields | undefined {
    if ('frame' in part) {
      this.frame = JSON.parse(part.frame);
    } else {
      const list = valueAt(this.frame, part.path) as unknown[];
      for (const row of JSON.parse(part.rows)) {
        list.push(row);
      }
    }
    return part.isLast ? this.frame : undefined;
  }
}

function rowsInParts(list: unknown[]): string[] {
  const pieces: string[] = [];
  let rows: string[] = [];
  let length = 0;
  for (const row of list) {
    const text = JSON.stringify(row);
    rows.push(text);
    length += text.length;
    if (length < PART_LENGTH) continue;
    pieces.push(`[${rows.join()}]`);
    rows = [];
    length = 0;
  }
  if (rows.length) {
    pieces.push(`[${rows.join()}]`);
  }
  return pieces;
}

function valueAt(frame: Fields, path: string[]): unknown {
  return path.reduce<unknown>((holder, name) => (holder as Fields)[name], frame);
}

function isRecord(value: unknown): value is Fields {
  return !!value && typeof value === 'object' && !Array.isArray(value);
}
