import { MAX_TEXT_LENGTH, maxLengthOf } from '@common/text-lengths';
import type { Forms, Method } from '@common/wire/wire';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { Refusal } from './handlers';

/** What a value has to be. Others are named by their place in `Shapes.shapes`. */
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
  /** What all further fields have to be; without it they are left out. */
  others?: number;
}

/** What `tools/shapes.js` writes. */
interface Shapes {
  stamp: string;
  requests: Record<string, number>;
  forms: Record<string, number>;
  shapes: Shape[];
}

const wrong = 'This can’t be what was sent';

/** More than the largest clubs have members. */
const longestList = 10_000;
/** Of records within records. */
const deepest = 30;
/** As a time it lies in the year 2286. Beyond, there is soon no day any more. */
const largestNumber = 1e13;

const kept = '.cache/shapes.json';
let read: Shapes | undefined;

/** The request as its type has it, less all that the type doesn't name. Refuses what is missing, or of another type. */
export function checkedRequest(method: string, sent: unknown): unknown {
  return checked(method, shapesOfTypes().requests[method as Method], sent);
}

/** The same for what comes in another way than as a method's request. */
export function checkedForm<Name extends keyof Forms>(name: Name, sent: unknown): Forms[Name] {
  return checked(name, shapesOfTypes().forms[name], sent) as Forms[Name];
}

/** Of its JSON text. None is an empty record. */
export function parseForm<Name extends keyof Forms>(name: Name, text: string | Buffer = ''): Forms[Name] {
  let sent: unknown;
  try {
    sent = JSON.parse(String(text) || '{}');
  } catch {
    throw new Refusal(`This can’t be read: ${name}`);
  }
  return checkedForm(name, sent);
}

/** Made from the types once, and anew when they have changed. */
export function shapesOfTypes(): Shapes {
  if (read) return read;

  const folder = 'apps/libs/common/src';
  const names = readdirSync(folder, { recursive: true }).map((name) => `${folder}/${String(name)}`);
  const hash = createHash('sha256');
  for (const name of ['tools/shapes.js', ...names.sort()]) {
    const { size, mtimeMs } = statSync(name);
    hash.update(`${name} ${size} ${mtimeMs}\n`);
  }
  const stamp = hash.digest('hex');
  read = keptShapes(stamp);
  if (read) return read;

  // The compiler takes a lot of memory, and gives it back with its process.
  execFileSync(process.execPath, ['tools/shapes.js', kept, stamp], { stdio: 'inherit' });
  read = keptShapes(stamp);
  if (!read) throw new Error('The types of requests have changed while they were read. Please start again.');
  return read;
}

function keptShapes(stamp: string): Shapes | undefined {
  try {
    const shapes = JSON.parse(readFileSync(kept, 'utf8')) as Shapes;
    return shapes.stamp === stamp ? shapes : undefined;
  } catch {
    return undefined;
  }
}

function checked(name: string, place: number | undefined, sent: unknown): unknown {
  if (place === undefined) throw new Refusal(`Nobody can ask for ${name}`);

  const { shapes } = shapesOfTypes();
  return take([place], sent, [name], MAX_TEXT_LENGTH);

  /** The value has to be one of these. */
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
    } else if (may.some((shape) => isSimply(shape, value))) return value;
    throw new Refusal(`${wrong}: ${way.join('.')}`);
  }

  function choices(place: number): Shape[] {
    const shape = shapes[place]!;
    return typeof shape === 'object' && 'any' in shape ? shape.any.flatMap(choices) : [shape];
  }

  /** Where it may be one of several records, each field has to be what one of them says that has all it needs. */
  function takeFields(records: Fields[], value: object, way: string[], longest: number): unknown {
    const sent = new Map(Object.entries(value).filter(([, one]) => one !== undefined));
    const unfit = ({ fields }: Fields) =>
      Object.entries(fields).find(([field, { shape, optional }]) =>
        sent.has(field) ? isOther(shapes[shape]!, sent.get(field)) : !optional,
      )?.[0];
    const fitting = records.filter((record) => !unfit(record));
    if (!fitting.length) {
      const field = unfit(records[0]!)!;
      throw new Refusal(`${sent.has(field) ? wrong : 'This is missing'}: ${[...way, field].join('.')}`);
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

/** Of several records, the value of one field often tells which it is. */
const isOther = (shape: Shape, value: unknown): boolean =>
  typeof shape === 'object' && 'values' in shape && !shape.values.includes(value);

/** For lists of which each entry takes more time or room than its text. */
export function refuseLongList(list: readonly unknown[], most: number): void {
  if (list.length > most) throw new Refusal(`A list may have ${most} entries. Please choose fewer.`);
}

/** One that is too long, too large or too deep could keep the server from everybody else. */
function checkSize(value: unknown, way: string[], longest: number) {
  if (typeof value === 'string' && value.length > longest) {
    throw new Refusal(`A text may have ${longest} characters here. Please shorten it.`);
  }
  if (Array.isArray(value)) {
    refuseLongList(value, longestList);
  }
  // Ids of other services may be longer.
  const largest = way.at(-1)!.endsWith('Id') ? Number.MAX_VALUE : largestNumber;
  if (way.length > deepest || (typeof value === 'number' && Math.abs(value) > largest)) {
    throw new Refusal(`${wrong}: ${way.join('.')}`);
  }
}

const isSimply = (shape: Shape, value: unknown): boolean =>
  typeof shape === 'object' ? 'values' in shape && shape.values.includes(value) : typeof value === shape;
