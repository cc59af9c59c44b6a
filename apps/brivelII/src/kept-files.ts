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
 * Whether the browser had a file of the build before. Those are never asked for by fetch(): it wouldn't keep their
 * compiled code, and would compile them at each start. Without a network, fetch() tells whether a file is still there.
 */
export function isKept(file: string): boolean {
  return navigator.onLine && kept.has(nameOf(file));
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
