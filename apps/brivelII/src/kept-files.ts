const key = 'brivel.files';
const nameOf = (file: string) => file.replace(/.*\//, '');
const kept = new Set(read());
let writing: ReturnType<typeof setTimeout> | undefined;

function read(): string[] {
  try {
    return localStorage.getItem(key)?.split(' ') ?? [];
  } catch {
    return [];
  }
}

/**
 * Brings a file of the build into the browser's cache; false when it can't be had. What the browser had before isn't
 * fetched again: it wouldn't keep the compiled code of such a file, and would compile it at each start. Without a
 * network, only fetch() tells whether it is still there.
 */
export async function bring(file: string, options?: RequestInit): Promise<boolean> {
  if (navigator.onLine && kept.has(nameOf(file))) return true;
  const answer = await fetch(file, options).catch(() => undefined);
  // Read to its end, it is in the cache.
  const content = answer?.ok && (await answer.arrayBuffer().catch(() => undefined));
  if (content) keep(file);
  return !!content;
}

export function keep(file: string): void {
  if (kept.has(nameOf(file))) return;
  kept.add(nameOf(file));
  writing ??= setTimeout(() => {
    writing = undefined;
    try {
      // Another script or window may have added to them. The names of older builds go by and by.
      const all = new Set([...read(), ...kept]);
      localStorage.setItem(key, [...all].slice(-600).join(' '));
    } catch {
      // They are fetched again.
    }
  }, 1000);
}
