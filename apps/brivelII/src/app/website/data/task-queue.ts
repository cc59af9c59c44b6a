/** Runs tasks one after another, so that two changes of the same file don't overwrite each other. */
export class TaskQueue {
  private lastTask: Promise<unknown> = Promise.resolve();

  run<T>(work: () => Promise<T>): Promise<T> {
    const done = this.lastTask.then(work);
    this.lastTask = done.catch(() => undefined);
    return done;
  }
}
