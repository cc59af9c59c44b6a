const pendingWork = new Set<Promise<unknown>>();

/** Remembers work that the person is waiting for, until it has ended. */
export function trackWork<T>(work: Promise<T>): Promise<T> {
  pendingWork.add(work);
  const forgetWork = () => pendingWork.delete(work);
  work.then(forgetWork, forgetWork);
  return work;
}

/** All work that the person is waiting for now. */
export const getPendingWork = (): Promise<unknown>[] => [...pendingWork];
