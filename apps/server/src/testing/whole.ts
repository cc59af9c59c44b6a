import type { Method } from '@common/wire/wire';
import { type Shape, shapesOfTypes } from '../shapes';

/** Completes a request so that it fits its type. Tests use this to call all methods. */
export function completeRequest<Asked extends object>(method: Method, given: object): Asked {
  const { requests, shapes } = shapesOfTypes();
  return made(requests[method]!, given) as Asked;

  function made(place: number, value: unknown): unknown {
    const shape = shapes[place]!;
    if (typeof shape !== 'object') return fits(shape, value) ? value : least[shape];
    if ('any' in shape) {
      const fitting = shape.any.filter((one) => fits(shapes[one]!, value));
      return made(
        fitting.sort((one, other) => named(other, value) - named(one, value))[0] ?? shape.any[0]!,
        value,
      );
    }
    if ('values' in shape) return fits(shape, value) ? value : shape.values[0];
    if ('list' in shape) return fits(shape, value) ? (value as []).map((one) => made(shape.list, one)) : [];

    const known = (isRecord(value) ? value : {}) as Record<string, unknown>;
    const fields = Object.entries(shape.fields).filter(([name, { optional }]) => !optional || name in known);
    return {
      ...known,
      ...Object.fromEntries(fields.map(([name, field]) => [name, made(field.shape, known[name])])),
    };
  }

  /** How many of the value’s fields a type has. */
  function named(place: number, value: unknown): number {
    const shape = shapes[place]!;
    const fields = typeof shape === 'object' && 'fields' in shape ? shape.fields : {};
    return Object.keys(value ?? {}).filter((name) => name in fields).length;
  }

  function fits(shape: Shape, value: unknown): boolean {
    if (typeof shape !== 'object') return shape === 'unknown' || typeof value === shape;
    if ('any' in shape) return shape.any.some((one) => fits(shapes[one]!, value));
    if ('values' in shape) return shape.values.includes(value);
    if (!value || typeof value !== 'object' || Array.isArray(value) !== 'list' in shape) return false;

    const isOther = ([name, one]: [string, unknown]) => {
      const field = 'fields' in shape && shape.fields[name] && shapes[shape.fields[name].shape];
      return field && typeof field === 'object' && 'values' in field && !field.values.includes(one);
    };
    return !Object.entries(value).some(isOther);
  }
}

const isRecord = (value: unknown) => !!value && typeof value === 'object' && !Array.isArray(value);

const least: Record<string, unknown> = { string: '', number: 0, boolean: false };
