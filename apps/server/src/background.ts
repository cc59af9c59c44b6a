/** Does what nobody waits for. Where it fails, at once or later, that is reported, and all else goes on. */
export function runInBackground(work: () => unknown): void {
  const done = async () => work();
  done().catch((error: unknown) => console.error(error));
}

/** The same after a while, unless the server ends before. */
export const runLater = (pause: number, work: () => unknown): NodeJS.Timeout =>
  setTimeout(() => runInBackground(work), pause).unref();
