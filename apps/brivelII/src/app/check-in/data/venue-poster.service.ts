import { inject, Service } from '@angular/core';
import { FilesService } from '@app/platform/data/files.service';
import { toMediaUrl, toProxyUrl } from '@app/platform/data/urls';
import { base64ToBlob } from '@app/shared/data/files/file-handling.service';
import { fittingFontSize, toPrintableText } from '@app/shared/data/printed-text';
import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PDFImage, PDFPage } from 'pdf-lib';
import { toDataURL } from 'qrcode';

/** Where an image is drawn on the poster. */
interface ImagePosition {
  /** The distance from the left, in points. */
  x: number;
  /** The distance from the bottom, in points. */
  y: number;
  width: number;
}

const LOGO_POSITION: ImagePosition = { x: 446, y: 700, width: 100 };
const QR_CODE_POSITION: ImagePosition = { x: 234, y: 324, width: 128 };
const MARGIN = 40;
const TEXT_COLOUR = [0.2, 0.2, 0.2] as const;
/** The width of the logo in pixels, so that it is sharp on paper even if it is a vector image. */
const LOGO_PIXELS = 600;

/** Makes the posters that a club puts up where visitors check in. */
@Service()
export class VenuePosterService {
  private readonly files = inject(FilesService);

  /** The address to which the QR code of a venue leads. */
  checkInUrl({ kestroUrl = '' }: Pick<EventVenue, 'kestroUrl'>): string {
    return `${Environment.checkInHost}/kestro/${encodeURIComponent(kestroUrl)}`;
  }

  /** Returns the QR code as an image. */
  createQrCode(link: string): Promise<string> {
    return toDataURL(link, { width: 256, errorCorrectionLevel: 'M' });
  }

  async saveQrCode(club: ClubRecord, venue: EventVenue, qrCode: string): Promise<void> {
    await this.files.save(`KestroQR_${club.club}_${venue.kestroUrl}.png`, base64ToBlob(qrCode, 'image/png'));
  }

  /** Downloads the poster. If the logo or the QR code can't be drawn, the poster is made without it. */
  async savePoster(club: ClubRecord, venue: EventVenue, qrCode: string): Promise<void> {
    const { PDFDocument, StandardFonts, rgb } = await import('pdf-lib');
    const template = await fetch('assets/kestro/BrivelKestroPDFOneSite.pdf');
    const poster = await PDFDocument.load(await template.arrayBuffer());
    const page = poster.getPage(0);
    const font = await poster.embedFont(StandardFonts.Helvetica);
    const writeText = (originalText: string, x: number, y: number, preferredSize: number) => {
      const text = toPrintableText(originalText, font);
      const maxWidth = page.getWidth() - x - MARGIN;
      const size = fittingFontSize(text, font, { size: preferredSize, maxWidth });
      page.drawText(text, { x, y, size, font, color: rgb(...TEXT_COLOUR) });
    };

    writeText(club.title, 226, 514, 12.5);
    writeText(venue.venueName, 226, 490, 12);
    const { groupIcon, branding } = club;
    const hasLogo = branding.showLogo !== false && !!groupIcon && !isStockImage(groupIcon);
    if (hasLogo) {
      await tryToDraw(async () => {
        const logo = await convertToPng(toProxyUrl(toMediaUrl(groupIcon)));
        drawImage(page, await poster.embedPng(logo), LOGO_POSITION);
      });
    }
    await tryToDraw(async () => {
      drawImage(page, await poster.embedPng(qrCode), QR_CODE_POSITION);
      writeText(this.checkInUrl(venue), 180, 229, 10);
    });
    const pdf = await poster.save();
    const file = new Blob([pdf as BlobPart], { type: 'application/pdf' });
    await this.files.save(`Kestro_${club.club}_${venue.kestroUrl}.pdf`, file);
  }
}

function drawImage(page: PDFPage, image: PDFImage, { x, y, width }: ImagePosition): void {
  const height = (width * image.height) / image.width;
  page.drawImage(image, { x, y, width, height });
}

/** Converts any image that the browser can show to PNG. */
async function convertToPng(url: string): Promise<string> {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  image.src = url;
  await image.decode();
  // Some vector images have no size of their own.
  const heightToWidth = (image.naturalHeight || 1) / (image.naturalWidth || 1);
  const canvas = document.createElement('canvas');
  canvas.width = LOGO_PIXELS;
  canvas.height = Math.round(LOGO_PIXELS * heightToWidth);
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

/** Draws a part of the poster. If this fails, the poster is made without it. */
async function tryToDraw(draw: () => Promise<void>): Promise<void> {
  try {
    await draw();
  } catch (error) {
    console.error('A part of the poster could not be drawn', error);
  }
}
