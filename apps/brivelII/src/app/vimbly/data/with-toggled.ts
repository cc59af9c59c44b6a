/** Returns a copy of a set. If the set contains the value, it is removed, and otherwise it is added. */
export function withToggled<Value>(values: ReadonlySet<Value>, value: Value): Set<Value> {
  const newValues = new Set(values);
  const wasThere = newValues.delete(value);
  if (!wasThere) {
    newValues.add(value);
  }
  return newValues;
}
