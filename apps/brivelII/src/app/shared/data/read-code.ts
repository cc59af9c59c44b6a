import { BarcodeDetector, prepareZXingModule } from 'barcode-detector/ponyfill';

prepareZXingModule({ overrides: { locateFile: (file: string) => `/assets/${file}` } });
const detector = new BarcodeDetector({ formats: ['qr_code'] });

/** Reads a QR code in a picture. Returns undefined if there is none. */
export async function readQrCode(picture: ImageBitmapSource): Promise<string | undefined> {
  const [code] = await detector.detect(picture);
  return code?.rawValue;
}
