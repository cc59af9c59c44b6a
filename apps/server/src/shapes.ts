import { MAX_TEXT_LENGTH, maxLengthOf } from '@common/text-lengths';
import type { Forms, Method } from '@common/wire/wire';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { Refusal } from './handlers';

/** The type that a value must have. Numbers are indexes into `Shapes.shapes`. */
export type Shape =
  | 'unknown'
  | 'string'
  | 'number'
  | 'boolean'
  | 'never'
  | { values: unknown[] }
  | { any: number[] }
  | { list: number }
  | Fields;

interface Fields {
  fields: Record<string, { shape: number; optional?: true }>;
  /** The type of all fields that aren’t named. Without it, such fields are removed. */
  others?: number;
}

/** The file that `tools/shapes.js` writes. */
interface Shapes {
  stamp: string;
  requests: Record<string, number>;
  forms: Record<string, number>;
  shapes: Shape[];
}

const WRONG_TYPE_MESSAGE = 'This can’t be what was sent';

/** The longest list in a request. The largest clubs have fewer members. */
const MAX_LIST_LENGTH = 10_000;
/** How deeply records may be nested. */
const MAX_DEPTH = 30;
/** The largest number in a request. As a time it is in the year 2286. */
const MAX_NUMBER = 1e13;

const SHAPES_FILE = '.cache/shapes.json';
let loadedShapes: Shapes | undefined;

/**
 * Checks a request against the type of its method, and removes fields that the type doesn’t have. Refuses missing
 * fields and wrong types.
 */
export function checkedRequest(method: string, sent: unknown): unknown {
  return checkValue(method, shapesOfTypes().requests[method as Method], sent);
}

/** Like `checkedRequest`, for data that isn’t the request of a method. */
export function checkedForm<Name extends keyof Forms>(name: Name, sent: unknown): Forms[Name] {
  return checkValue(name, shapesOfTypes().forms[name], sent) as Forms[Name];
}

/** Parses JSON text and checks its type. An empty text is an empty record. */
export function parseForm<Name extends keyof Forms>(name: Name, text: string | Buffer = ''): Forms[Name] {
  let sent: unknown;
  try {
    sent = JSON.parse(String(text) || '{}');
  } catch {
    throw new Refusal(`We can’t read this: ${name}`);
  }
  return checkedForm(name, sent);
}

/** The types of all requests. They are read from the source code once, and again when it has changed. */
export function shapesOfTypes(): Shapes {
  if (loadedShapes) return loadedShapes;

  const folder = 'apps/libs/common/src';
  const names = readdirSync(folder, { recursive: true }).map((name) => `${folder}/${String(name)}`);
  const hash = createHash('sha256');
  for (const name of ['tools/shapes.js', ...names.sort()]) {
    const { size, mtimeMs } = statSync(name);
    hash.update(`${name} ${size} ${mtimeMs}\n`);
  }
  const stamp = hash.digest('hex');
  loadedShapes = readShapesFile(stamp);
  if (loadedShapes) return loadedShapes;

  // The compiler needs a lot of memory. In a process of its own, the memory is freed afterwards.
  execFileSync(process.execPath, ['tools/shapes.js', SHAPES_FILE, stamp], { stdio: 'inherit' });
  loadedShapes = readShapesFile(stamp);
  if (!loadedShapes)
    throw new Error('The types of requests have changed while they were read. Please start again.');
  return loadedShapes;
}

function readShapesFile(stamp: string): Shapes | undefined {
  try {
    const shapes = JSON.parse(readFileSync(SHAPES_FILE, 'utf8')) as Shapes;
    return shapes.stamp === stamp ? shapes : undefined;
  } catch {
    return undefined;
  }
}

function checkValue(name: string, place: number | undefined, sent: unknown): unknown {
  if (place === undefined) throw new Refusal(`Nobody can ask for ${name}`);

  const { shapes } = shapesOfTypes();
  return take([place], sent, [name], MAX_TEXT_LENGTH);

  /** Checks a value that may have one of several types. */
  function take(places: number[], value: unknown, way: string[], longest: number): unknown {
    checkSize(value, way, longest);
    const may = places.flatMap(choices);
    if (may.includes('unknown')) {
      if (value && typeof value === 'object') {
        for (const [field, one] of Object.entries(value)) {
          take(places, one, [...way, field], longest);
        }
      }
      return value;
    }
    if (Array.isArray(value)) {
      const lists = may.flatMap((one) => (typeof one === 'object' && 'list' in one ? [one.list] : []));
      if (lists.length) return value.map((one, at) => take(lists, one, [...way, String(at)], longest));
    } else if (value && typeof value === 'object') {
      const records = may.filter((one): one is Fields => typeof one === 'object' && 'fields' in one);
      if (records.length) return takeFields(records, value, way, longest);
    } else if (may.some((shape) => isOfSimpleShape(shape, value))) return value;
    throw new Refusal(`${WRONG_TYPE_MESSAGE}: ${way.join('.')}`);
  }

  function choices(place: number): Shape[] {
    const shape = shapes[place]!;
    return typeof shape === 'object' && 'any' in shape ? shape.any.flatMap(choices) : [shape];
  }

  /**
   * Checks a record that may have one of several types. Only the types whose required fields are all there are
   * considered.
   */
  function takeFields(records: Fields[], value: object, way: string[], longest: number): unknown {
    const sent = new Map(Object.entries(value).filter(([, one]) => one !== undefined));
    const unfit = ({ fields }: Fields) =>
      Object.entries(fields).find(([field, { shape, optional }]) =>
        sent.has(field) ? hasOtherFixedValue(shapes[shape]!, sent.get(field)) : !optional,
      )?.[0];
    const fitting = records.filter((record) => !unfit(record));
    if (!fitting.length) {
      const field = unfit(records[0]!)!;
      throw new Refusal(
        `${sent.has(field) ? WRONG_TYPE_MESSAGE : 'This is missing'}: ${[...way, field].join('.')}`,
      );
    }

    const taken = [...sent].flatMap(([field, one]) => {
      const places = fitting.flatMap(({ fields, others }) => {
        const place = Object.hasOwn(fields, field) ? fields[field]!.shape : others;
        return place === undefined || shapes[place] === 'never' ? [] : [place];
      });
      return places.length
        ? [[field, take(places, one, [...way, field], maxLengthOf(field, longest))] as const]
        : [];
    });
    return Object.fromEntries(taken);
  }
}

/** Whether a field’s fixed values show that a record has another type. */
const hasOtherFixedValue = (shape: Shape, value: unknown): boolean =>
  typeof shape === 'object' && 'values' in shape && !shape.values.includes(value);

/** Refuses a list that is too long, where each entry needs a lot of time or memory. */
export function refuseLongList(list: readonly unknown[], maxLength: number): void {
  if (list.length > maxLength) throw new Refusal(`That’s too many. You can choose up to ${maxLength}.`);
}

/** Refuses values that are so long, large or deep that they could block the server for everybody else. */
function checkSize(value: unknown, way: string[], longest: number) {
  if (typeof value === 'string' && value.length > longest) {
    throw new Refusal(`This text is too long. You can use up to ${longest} characters.`);
  }
  if (Array.isArray(value)) {
    refuseLongList(value, MAX_LIST_LENGTH);
  }
  // Ids of other services may be larger.
  const largest = way.at(-1)!.endsWith('Id') ? Number.MAX_VALUE : MAX_NUMBER;
  if (way.length > MAX_DEPTH || (typeof value === 'number' && Math.abs(value) > largest)) {
    throw new Refusal(`${WRONG_TYPE_MESSAGE}: ${way.join('.')}`);
  }
}

const isOfSimpleShape = (shape: Shape, value: unknown): boolean =>
  typeof shape === 'object' ? 'values' in shape && shape.values.includes(value) : typeof value === shape;
