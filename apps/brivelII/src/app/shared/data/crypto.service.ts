import { Injectable } from '@angular/core';

const BLOCK = 16;

/** Makes ids unreadable for the published site. The server, which shares the key, still checks every use. */
@Injectable({ providedIn: 'root' })
export class CryptoService {
  /** AES in ECB mode with PKCS#7 padding, as Base64: the same id always gives the same text. */
  async encryptId(id: string | number, keyText: string): Promise<string> {
    const raw = Uint8Array.from(atob(keyText), (sign) => sign.charCodeAt(0));
    const key = await crypto.subtle.importKey('raw', raw, 'AES-CBC', false, ['encrypt']);
    const text = new TextEncoder().encode(String(id));
    const padding = BLOCK - (text.length % BLOCK);
    const padded = new Uint8Array(text.length + padding).fill(padding);
    padded.set(text);

    let encrypted = '';
    for (let start = 0; start < padded.length; start += BLOCK) {
      // The first block of CBC with an empty vector is a block of ECB, which browsers don't offer.
      const block = { name: 'AES-CBC', iv: new Uint8Array(BLOCK) };
      const bytes = await crypto.subtle.encrypt(block, key, padded.subarray(start, start + BLOCK));
      encrypted += String.fromCharCode(...new Uint8Array(bytes).subarray(0, BLOCK));
    }
    return btoa(encrypted);
  }
}
