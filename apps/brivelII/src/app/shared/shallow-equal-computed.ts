import { computed, linkedSignal, type Signal } from '@angular/core';

/**
 * A `computed` for the `params` of a resource. Without it, the resource loads again whenever one of their signals
 * changes, even if the result is the same. For example, the club's record changes often, but its code never does.
 */
export const shallowEqualComputed = <Params>(params: () => Params): Signal<Params> =>
  computed(params, { equal: isSame });

/**
 * Keeps the previous value of a resource while it loads a new one. Otherwise a list would disappear for a moment, just
 * when somebody wants to tap on it.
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
