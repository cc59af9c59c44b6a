import { Injectable } from '@angular/core';
import { loadExternalScript } from './external-script';

/** Adds the script of an outside service to the page. */
@Injectable({ providedIn: 'root' })
export class ScriptLoaderService {
  /** Once for each id: "loaded" when it was there already. */
  async loadScript(source: string, id: string): Promise<true | 'loaded'> {
    if (document.getElementById(id)) return 'loaded';
    try {
      await loadExternalScript(source, id);
      return true;
    } catch (cause) {
      throw new Error('Error getting Script', { cause });
    }
  }
}
