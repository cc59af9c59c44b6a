const works = new Set<Promise<unknown>>();

/** Remembers work that the person is waiting for, until it has ended. */
export function trackWork<T>(work: Promise<T>): Promise<T> {
  works.add(work);
  const end = () => works.delete(work);
  work.then(end, end);
  return work;
}

/** All work that the person is waiting for now. */
export const currentWork = (): Promise<unknown>[] => [...works];
