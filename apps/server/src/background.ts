/** Runs work that nobody waits for. Errors are logged and stop nothing else. */
export function runInBackground(work: () => unknown): void {
  const done = async () => work();
  done().catch((error: unknown) => console.error(error));
}

/** Runs work in the background after a pause, in milliseconds. It doesn’t keep the process alive. */
export const runLater = (delayMs: number, work: () => unknown): NodeJS.Timeout =>
  setTimeout(() => runInBackground(work), delayMs).unref();
