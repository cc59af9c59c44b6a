/**
 * Asks the server when the newest version of the app was built, in seconds since 1970. Returns undefined if the answer
 * can't be loaded.
 */
export async function loadVersionTimestamp(): Promise<number | undefined> {
  const response = await fetch(`assets/versionTimestamp?bust=${Date.now()}`).catch(() => undefined);
  const timestamp = response?.ok ? Number(await response.text()) : 0;
  return timestamp || undefined;
}
