export class SummingArray<T extends object> extends Array<T> {
  /** Adds up a field of all records. Missing values count as 0. */
  sum(field: keyof T): number {
    return this.reduce((total, record) => {
      const value = Number(record[field]) || 0;
      return total + value;
    }, 0);
  }
}
