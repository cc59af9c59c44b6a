import { MAX_TEXT_LENGTH, maxLengthOf } from '@common/text-lengths';
import type { Forms, Method } from '@common/wire/wire';
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { Refusal } from './handlers';

/** The type that a value in a request must have. The numbers stand for other types, by their index in `Shapes.shapes`. */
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
  /**
   * The type of all fields that aren’t in `fields`. If `others` is missing, the server removes such fields from the
   * request.
   */
  others?: number;
}

/** The types of all requests, as `tools/shapes.js` writes them to a file. */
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
/** The largest number in a request. As a timestamp, it is in the year 2286. */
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

/** Returns the types of all requests. They are read from the source code, and stored in a file until it changes. */
export function shapesOfTypes(): Shapes {
  if (loadedShapes) return loadedShapes;

  const stamp = stampOfSourceCode();
  loadedShapes = readShapesFile(stamp);
  if (loadedShapes) return loadedShapes;

  // The compiler needs a lot of memory. In a process of its own, the memory is freed afterwards.
  execFileSync(process.execPath, ['tools/shapes.js', SHAPES_FILE, stamp], { stdio: 'inherit' });
  loadedShapes = readShapesFile(stamp);
  if (!loadedShapes)
    throw new Error('The types of requests have changed while they were read. Please start again.');
  return loadedShapes;
}

/** Returns a text that changes whenever somebody changes the source code of the types. */
function stampOfSourceCode(): string {
  const folder = 'apps/libs/common/src';
  const files = readdirSync(folder, { recursive: true }).map((name) => `${folder}/${String(name)}`);
  const hash = createHash('sha256');
  for (const file of ['tools/shapes.js', ...files.sort()]) {
    const { size, mtimeMs } = statSync(file);
    hash.update(`${file} ${size} ${mtimeMs}\n`);
  }
  return hash.digest('hex');
}

/** Returns the stored types, unless the source code has changed since. */
function readShapesFile(stamp: string): Shapes | undefined {
  try {
    const shapes = JSON.parse(readFileSync(SHAPES_FILE, 'utf8')) as Shapes;
    return shapes.stamp === stamp ? shapes : undefined;
  } catch {
    return undefined;
  }
}

function checkValue(name: string, shapeIndex: number | undefined, value: unknown): unknown {
  if (shapeIndex === undefined) throw new Refusal(`Nobody can ask for ${name}`);

  const checker = new ShapeChecker(shapesOfTypes().shapes);
  return checker.check([shapeIndex], value, [name], MAX_TEXT_LENGTH);
}

/** Compares values with their types. A `path` is the place of a value in the request, for the error message. */
class ShapeChecker {
  constructor(private readonly shapes: readonly Shape[]) {}

  /** Checks a value that must have one of several types. Returns it without the fields that its type doesn’t have. */
  check(shapeIndexes: number[], value: unknown, path: string[], maxLength: number): unknown {
    checkSize(value, path, maxLength);
    const shapes = shapeIndexes.flatMap((index) => this.alternativesOf(index));
    if (shapes.includes('unknown')) {
      checkSizesWithin(value, path, maxLength);
      return value;
    }

    if (Array.isArray(value)) {
      const entryShapes = shapes.flatMap((shape) =>
        typeof shape === 'object' && 'list' in shape ? [shape.list] : [],
      );
      if (entryShapes.length) {
        return value.map((entry, index) =>
          this.check(entryShapes, entry, [...path, String(index)], maxLength),
        );
      }
    } else if (value && typeof value === 'object') {
      const recordTypes = shapes.filter(
        (shape): shape is Fields => typeof shape === 'object' && 'fields' in shape,
      );
      if (recordTypes.length) return this.checkRecord(recordTypes, value, path, maxLength);
    } else if (shapes.some((shape) => isOfSimpleShape(shape, value))) {
      return value;
    }
    throw new Refusal(`${WRONG_TYPE_MESSAGE}: ${path.join('.')}`);
  }

  /** The types of which a value must have one, such as both parts of `string | number`. */
  private alternativesOf(shapeIndex: number): Shape[] {
    const shape = this.shapes[shapeIndex]!;
    const isUnion = typeof shape === 'object' && 'any' in shape;
    return isUnion ? shape.any.flatMap((index) => this.alternativesOf(index)) : [shape];
  }

  private checkRecord(types: Fields[], record: object, path: string[], maxLength: number): unknown {
    const sentFields = new Map(Object.entries(record).filter(([, value]) => value !== undefined));
    const possibleTypes = types.filter((type) => !this.findWrongField(type, sentFields));
    if (!possibleTypes.length) {
      const wrongField = this.findWrongField(types[0]!, sentFields)!;
      const message = sentFields.has(wrongField) ? WRONG_TYPE_MESSAGE : 'This is missing';
      throw new Refusal(`${message}: ${[...path, wrongField].join('.')}`);
    }

    const checkedFields: [string, unknown][] = [];
    for (const [name, value] of sentFields) {
      const shapeIndexes = possibleTypes.flatMap((type) => this.shapeOfField(type, name) ?? []);
      const isKnownField = shapeIndexes.length > 0;
      if (isKnownField) {
        const maxFieldLength = maxLengthOf(name, maxLength);
        checkedFields.push([name, this.check(shapeIndexes, value, [...path, name], maxFieldLength)]);
      }
    }
    return Object.fromEntries(checkedFields);
  }

  /**
   * Returns the first field that doesn’t fit the type: it is missing, or it has none of the allowed values, such as
   * `'image' | 'video'`.
   */
  private findWrongField({ fields }: Fields, sentFields: Map<string, unknown>): string | undefined {
    for (const [name, { shape, optional }] of Object.entries(fields)) {
      const isWrong = sentFields.has(name)
        ? hasOtherFixedValue(this.shapes[shape]!, sentFields.get(name))
        : !optional;
      if (isWrong) return name;
    }
    return undefined;
  }

  /** Returns undefined if the type has no such field. */
  private shapeOfField({ fields, others }: Fields, name: string): number | undefined {
    const shapeIndex = Object.hasOwn(fields, name) ? fields[name]!.shape : others;
    if (shapeIndex === undefined || this.shapes[shapeIndex] === 'never') return undefined;

    return shapeIndex;
  }
}

/** Whether a type allows only certain values, such as `'image' | 'video'`, and the value isn’t one of them. */
const hasOtherFixedValue = (shape: Shape, value: unknown): boolean =>
  typeof shape === 'object' && 'values' in shape && !shape.values.includes(value);

/** Refuses a list with too many entries. Use this function if each entry takes a lot of time or memory. */
export function refuseLongList(list: readonly unknown[], maxLength: number): void {
  if (list.length > maxLength) {
    throw new Refusal(`That’s too many. You can choose up to ${maxLength}.`);
  }
}

/** Refuses a value that is so large, or so deep within the request, that it could block the server for everybody else. */
function checkSize(value: unknown, path: string[], maxLength: number) {
  if (typeof value === 'string' && value.length > maxLength) {
    throw new Refusal(`This text is too long. You can use up to ${maxLength} characters.`);
  }
  if (Array.isArray(value)) {
    refuseLongList(value, MAX_LIST_LENGTH);
  }
  // The ids of external services may be larger than other numbers.
  const isId = path.at(-1)!.endsWith('Id');
  const maxNumber = isId ? Number.MAX_VALUE : MAX_NUMBER;
  const isTooLarge = typeof value === 'number' && Math.abs(value) > maxNumber;
  const isTooDeep = path.length > MAX_DEPTH;
  if (isTooLarge || isTooDeep) throw new Refusal(`${WRONG_TYPE_MESSAGE}: ${path.join('.')}`);
}

/** Calls `checkSize` for everything in a record or list. */
function checkSizesWithin(value: unknown, path: string[], maxLength: number): void {
  if (!value || typeof value !== 'object') return;

  for (const [name, field] of Object.entries(value)) {
    const fieldPath = [...path, name];
    checkSize(field, fieldPath, maxLength);
    checkSizesWithin(field, fieldPath, maxLength);
  }
}

/** Whether a text, number or other single value has this type. */
function isOfSimpleShape(shape: Shape, value: unknown): boolean {
  if (typeof shape !== 'object') return typeof value === shape;

  return 'values' in shape && shape.values.includes(value);
}
