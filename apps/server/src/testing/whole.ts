import type { Method } from '@common/wire/wire';
import { type Shape, shapesOfTypes } from '../shapes';

/** The simplest value of each type, for missing fields. */
const emptyValues: Record<string, unknown> = { string: '', number: 0, boolean: false };

/**
 * Adds the missing fields to a request, so that it fits the type of its method. With this function, one test can call
 * all methods.
 */
export function completeRequest<Asked extends object>(method: Method, fields: object): Asked {
  const { requests, shapes } = shapesOfTypes();
  return complete(requests[method]!, fields) as Asked;

  /** Returns the value if it has the right type, and otherwise the simplest value that does. */
  function complete(shapeIndex: number, value: unknown): unknown {
    const shape = shapes[shapeIndex]!;
    if (typeof shape !== 'object') return fits(shape, value) ? value : emptyValues[shape];
    if ('any' in shape) return complete(bestAlternative(shape.any, value), value);
    if ('values' in shape) return fits(shape, value) ? value : shape.values[0];
    if ('list' in shape) {
      const entries = fits(shape, value) ? (value as []) : [];
      return entries.map((entry) => complete(shape.list, entry));
    }

    const record = (isRecord(value) ? value : {}) as Record<string, unknown>;
    const completedRecord = { ...record };
    for (const [name, { shape: fieldShape, optional }] of Object.entries(shape.fields)) {
      if (name in record || !optional) {
        completedRecord[name] = complete(fieldShape, record[name]);
      }
    }
    return completedRecord;
  }

  /** If a value can have one of several types, returns the type that has most of the value’s fields. */
  function bestAlternative(shapeIndexes: number[], value: unknown): number {
    const fittingIndexes = shapeIndexes.filter((index) => fits(shapes[index]!, value));
    const [bestIndex] = fittingIndexes.sort(
      (one, other) => countKnownFields(other, value) - countKnownFields(one, value),
    );
    return bestIndex ?? shapeIndexes[0]!;
  }

  function countKnownFields(shapeIndex: number, value: unknown): number {
    const shape = shapes[shapeIndex]!;
    const fieldsOfShape = typeof shape === 'object' && 'fields' in shape ? shape.fields : {};
    return Object.keys(value ?? {}).filter((name) => name in fieldsOfShape).length;
  }

  /** Whether a value can have this type. For records, this only compares the fields that allow certain values. */
  function fits(shape: Shape, value: unknown): boolean {
    if (typeof shape !== 'object') return shape === 'unknown' || typeof value === shape;
    if ('any' in shape) return shape.any.some((index) => fits(shapes[index]!, value));
    if ('values' in shape) return shape.values.includes(value);
    if ('list' in shape) return Array.isArray(value);
    return (
      isRecord(value) && Object.entries(value).every(([name, field]) => hasAllowedValue(shape, name, field))
    );
  }

  /** Whether a field has one of the values that its type allows. Most types allow any value. */
  function hasAllowedValue({ fields }: RecordShape, name: string, value: unknown): boolean {
    const field = fields[name];
    const fieldShape = field && shapes[field.shape];
    const hasFixedValues = typeof fieldShape === 'object' && 'values' in fieldShape;
    return !hasFixedValues || fieldShape.values.includes(value);
  }
}

type RecordShape = Extract<Shape, { fields: object }>;

const isRecord = (value: unknown): value is object =>
  !!value && typeof value === 'object' && !Array.isArray(value);
