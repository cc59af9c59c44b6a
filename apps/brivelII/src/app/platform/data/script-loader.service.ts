import { Service } from '@angular/core';
import { loadExternalScript } from './external-script';

/** Adds the scripts of external services to the page. */
@Service()
export class ScriptLoaderService {
  /** Loads a script, unless an element with this id exists already. Then it returns "loaded". */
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
