/** Does what nobody waits for. Where it fails, at once or later, that is reported, and all else goes on. */
export function aside(work: () => unknown): void {
  const done = async () => work();
  done().catch((error: unknown) => console.error(error));
}
