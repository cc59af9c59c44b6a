import { Service } from '@angular/core';

const BLOCK_BYTES = 16;

/** Encrypts ids for the clubs' public websites. The server has the same key, and still checks every request. */
@Service()
export class CryptoService {
  /**
   * Encrypts an id with AES in ECB mode and PKCS#7 padding. The same id always has the same result, which is Base64.
   */
  async encryptId(id: string | number, keyText: string): Promise<string> {
    const keyBytes = Uint8Array.from(atob(keyText), (character) => character.charCodeAt(0));
    const key = await crypto.subtle.importKey('raw', keyBytes, 'AES-CBC', false, ['encrypt']);
    const paddedId = addPadding(new TextEncoder().encode(String(id)));

    let encrypted = '';
    for (let start = 0; start < paddedId.length; start += BLOCK_BYTES) {
      // Browsers don't offer ECB. But with an empty initialisation vector, the first block of CBC is the same.
      const algorithm = { name: 'AES-CBC', iv: new Uint8Array(BLOCK_BYTES) };
      const block = paddedId.subarray(start, start + BLOCK_BYTES);
      const encryptedBytes = new Uint8Array(await crypto.subtle.encrypt(algorithm, key, block));
      encrypted += String.fromCharCode(...encryptedBytes.subarray(0, BLOCK_BYTES));
    }
    return btoa(encrypted);
  }
}

/** Fills the last block with bytes that contain the length of the padding. */
function addPadding(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const paddingLength = BLOCK_BYTES - (bytes.length % BLOCK_BYTES);
  const paddedBytes = new Uint8Array(bytes.length + paddingLength).fill(paddingLength);
  paddedBytes.set(bytes);
  return paddedBytes;
}
