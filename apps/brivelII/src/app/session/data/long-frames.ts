/**
 * Messages from the server that are longer than this are split. Otherwise the screen would freeze while they are
 * parsed.
 */
export const MAX_UNSPLIT_LENGTH = 50_000;
const PART_LENGTH = 100_000;

/**
 * A part of a long message. The first part is the whole message, but with empty lists. Each further part has some rows
 * for the list at `path`.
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

  const listParts = [
    ...extractLists(frame, []),
    ...extractLists(frame['responseData'], ['responseData']),
    ...extractLists(frame['broadcastData'], ['broadcastData']),
  ];
  const frameWithoutLists = JSON.stringify(frame);
  const firstPart: FramePart = { frame: frameWithoutLists, isLast: false };
  const lastPart = listParts.at(-1) ?? firstPart;
  lastPart.isLast = true;
  return [firstPart, ...listParts];
}

/** Empties all lists in a record. Returns their rows, divided into parts. */
function extractLists(record: unknown, path: string[]): FramePart[] {
  if (!isRecord(record)) return [];

  const parts: FramePart[] = [];
  for (const [name, value] of Object.entries(record)) {
    if (Array.isArray(value)) {
      for (const rows of splitListIntoJson(value)) {
        parts.push({ path: [...path, name], rows, isLast: false });
      }
      record[name] = [];
    }
  }
  return parts;
}

/** Joins the parts of a message. All parts of one message have to come before those of the next. */
export class FrameJoiner {
  private frame: Fields = {};

  /** Returns the whole message after its last part, and undefined after all others. */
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

/** Divides a list into shorter lists, and returns them as JSON. */
function splitListIntoJson(list: unknown[]): string[] {
  const parts: string[] = [];
  let rows: string[] = [];
  let length = 0;
  const completePart = () => {
    parts.push(`[${rows.join()}]`);
    rows = [];
    length = 0;
  };
  for (const row of list) {
    const text = JSON.stringify(row);
    rows.push(text);
    length += text.length;
    if (length >= PART_LENGTH) {
      completePart();
    }
  }
  if (rows.length) {
    completePart();
  }
  return parts;
}

/** Returns the value at a path, such as the list of events at ["responseData", "events"]. */
function valueAt(frame: Fields, path: string[]): unknown {
  return path.reduce<unknown>((record, name) => (record as Fields)[name], frame);
}

function isRecord(value: unknown): value is Fields {
  return !!value && typeof value === 'object' && !Array.isArray(value);
}
