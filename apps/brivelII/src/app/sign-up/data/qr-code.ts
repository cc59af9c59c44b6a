import { toDataURL } from 'qrcode';

const FIRST_SUPPORTED_EDGE = 79;

/**
 * Creates the content of a QR code: a random number and the time. It has to be impossible to guess, because it signs a
 * browser in.
 */
export function makeString(): string {
  const [randomNumber = 0] = crypto.getRandomValues(new Uint32Array(1));
  return `${1_000_000_000 + randomNumber}-${Date.now()}`;
}

/** Draws a QR code and returns it as a data URL. */
export function drawQrCode(text: string): Promise<string> {
  return toDataURL(text, { width: 264, errorCorrectionLevel: 'M', margin: 2 });
}

/** Recognises Internet Explorer and Edge. Edge is supported from version 79 on. */
export function detectMicrosoftBrowser(userAgent: string): {
  isMicrosoft: boolean;
  isNotSupported: boolean;
} {
  const isMicrosoft = /Trident|MSIE|Edge|Edg/.test(userAgent);
  const [, edgeVersion = 0] = /Edg\/(\d+)/.exec(userAgent) ?? [];
  const isNotSupported = isMicrosoft && Number(edgeVersion) < FIRST_SUPPORTED_EDGE;
  return { isMicrosoft, isNotSupported };
}
