import { Injectable } from '@angular/core';

const BLOCK = 16;

/** Encrypts ids for the clubs' public websites. The server has the same key, and still checks every request. */
@Injectable({ providedIn: 'root' })
export class CryptoService {
  /**
   * Encrypts an id with AES in ECB mode and PKCS#7 padding. The same id always has the same result, which is Base64.
   */
  async encryptId(id: string | number, keyText: string): Promise<string> {
    const raw = Uint8Array.from(atob(keyText), (sign) => sign.charCodeAt(0));
    const key = await crypto.subtle.importKey('raw', raw, 'AES-CBC', false, ['encrypt']);
    const text = new TextEncoder().encode(String(id));
    const padding = BLOCK - (text.length % BLOCK);
    const padded = new Uint8Array(text.length + padding).fill(padding);
    padded.set(text);

    let encrypted = '';
    for (let start = 0; start < padded.length; start += BLOCK) {
      // Browsers don't offer ECB. But with an empty initialisation vector, the first block of CBC is the same.
      const block = { name: 'AES-CBC', iv: new Uint8Array(BLOCK) };
      const bytes = await crypto.subtle.encrypt(block, key, padded.subarray(start, start + BLOCK));
      encrypted += String.fromCharCode(...new Uint8Array(bytes).subarray(0, BLOCK));
    }
    return btoa(encrypted);
  }
}
