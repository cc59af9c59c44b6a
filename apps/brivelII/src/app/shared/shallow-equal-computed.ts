import { computed, linkedSignal, type Signal } from '@angular/core';

/**
 * For the `params` of a resource, which else loads again whenever a signal that they read changes, also when they come
 * out the same: with each newer record of the club, of which they only take the code.
 */
export const shallowEqualComputed = <Params>(params: () => Params): Signal<Params> =>
  computed(params, { equal: isSame });

/**
 * What a resource told last, until it tells the next. While it loads for other `params` it has nothing, and a list would go
 * under the finger of who has just opened it.
 */
export const keepPreviousValue = <Value>(value: Signal<Value | undefined>): Signal<Value | undefined> =>
  linkedSignal<Value | undefined, Value | undefined>({
    source: value,
    computation: (told, last) => told ?? last?.value,
  }).asReadonly();

function isSame(one: unknown, other: unknown): boolean {
  if (!isRecord(one) || !isRecord(other)) return Object.is(one, other);
  const names = Object.keys(one);
  return (
    names.length === Object.keys(other).length && names.every((name) => Object.is(one[name], other[name]))
  );
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
