export class SummingArray<T extends object> extends Array<T> {
  /** The total of a field, where a missing one counts as nothing. */
  sum(field: keyof T): number {
    return this.reduce((total, record) => total + (Number(record[field]) || 0), 0);
  }
}
