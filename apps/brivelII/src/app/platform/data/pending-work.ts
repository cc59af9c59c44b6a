const works = new Set<Promise<unknown>>();

/** Notes what a person waits for until it has ended. */
export function trackWork<T>(work: Promise<T>): Promise<T> {
  works.add(work);
  const end = () => works.delete(work);
  work.then(end, end);
  return work;
}

/** What people wait for now. */
export const currentWork = (): Promise<unknown>[] => [...works];
