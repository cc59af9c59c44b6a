import { computed, linkedSignal, type Signal } from '@angular/core';

/**
 * A `computed` for the `params` of a resource. Without it, the resource loads again whenever one of their signals
 * changes, even if the result is the same. For example, the club's record changes often, but its code never does.
 */
export const shallowEqualComputed = <Params>(params: () => Params): Signal<Params> =>
  computed(params, { equal: isShallowEqual });

/**
 * Keeps the previous value of a resource while it loads a new one. Otherwise a list would disappear for a moment, just
 * when somebody wants to tap on it.
 */
export const keepPreviousValue = <Value>(value: Signal<Value | undefined>): Signal<Value | undefined> =>
  linkedSignal<Value | undefined, Value | undefined>({
    source: value,
    computation: (newValue, previous) => newValue ?? previous?.value,
  }).asReadonly();

function isShallowEqual(first: unknown, second: unknown): boolean {
  if (!isRecord(first) || !isRecord(second)) return Object.is(first, second);

  const keys = Object.keys(first);
  const hasSameLength = keys.length === Object.keys(second).length;
  return hasSameLength && keys.every((key) => Object.is(first[key], second[key]));
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
