import { toDataURL } from 'qrcode';

/** 9 to 10 random digits, "-" and the time: who waits with it is handed an account, so nobody may guess it. */
export function makeString(): string {
  const [random = 0] = crypto.getRandomValues(new Uint32Array(1));
  return `${1_000_000_000 + random}-${Date.now()}`;
}

/** A picture of the code, as an address. */
export function drawCode(text: string): Promise<string> {
  return toDataURL(text, { width: 264, errorCorrectionLevel: 'M', margin: 2 });
}

/** Internet Explorer and Edge, the latter in order from version 79. */
export function microsoftBrowser(userAgent: string): { isMicrosoft: boolean; isNotSupported: boolean } {
  const isMicrosoft = /Trident|MSIE|Edge|Edg/.test(userAgent);
  const version = Number(/Edg\/(\d+)/.exec(userAgent)?.[1] ?? 0);
  return { isMicrosoft, isNotSupported: isMicrosoft && version < 79 };
}
