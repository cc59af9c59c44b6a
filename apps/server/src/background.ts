/** Runs work that nobody waits for. Errors are logged and stop nothing else. */
export function runInBackground(work: () => unknown): void {
  const runWork = async () => work();
  runWork().catch((error: unknown) => console.error(error));
}

/** Runs work in the background after a delay. If the server ends before that, the work isn’t done. */
export const runLater = (delayMs: number, work: () => unknown): NodeJS.Timeout =>
  setTimeout(() => runInBackground(work), delayMs).unref();
