import { Injectable } from '@angular/core';

/** Adds the script of an outside service to the page. Its host has to stand in `outside-hosts.ts`. */
@Injectable({ providedIn: 'root' })
export class ScriptLoaderService {
  /** Once for each id: "loaded" when it was there already. */
  loadScript(source: string, id: string): Promise<true | 'loaded'> {
    if (document.getElementById(id)) return Promise.resolve('loaded');
    const script = document.createElement('script');
    Object.assign(script, { id, async: true, charset: 'utf-8' });
    return new Promise((resolve, reject) => {
      script.onload = () => resolve(true);
      script.onerror = () => {
        // It may be tried again.
        script.remove();
        reject(new Error('Error getting Script'));
      };
      script.src = source;
      document.head.append(script);
    });
  }
}
