/** The scripts that have loaded or are loading, by their addresses. */
const scripts = new Map<string, Promise<void>>();

/** Loads the script of an external service, but only once. Its host has to be listed in `external-hosts.ts`. */
export function loadExternalScript(address: string, id = ''): Promise<void> {
  const existingScript = scripts.get(address);
  if (existingScript) return existingScript;

  const script = document.createElement('script');
  const loaded = new Promise<void>((resolve, reject) => {
    script.onload = () => resolve();
    script.onerror = () => {
      scripts.delete(address);
      script.remove();
      reject(new Error(`No answer from ${new URL(address).host}`));
    };
  });
  scripts.set(address, loaded);
  script.id = id;
  script.src = address;
  document.head.append(script);
  return loaded;
}
