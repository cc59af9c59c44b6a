/** Returns a copy of a set to which the value is added, or from which it is removed if it was there. */
export function withToggled<Value>(values: ReadonlySet<Value>, value: Value): Set<Value> {
  const newValues = new Set(values);
  const wasThere = newValues.delete(value);
  if (!wasThere) {
    newValues.add(value);
  }
  return newValues;
}
