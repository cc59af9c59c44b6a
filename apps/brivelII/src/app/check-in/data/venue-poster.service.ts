import { inject, Injectable } from '@angular/core';
import { FilesService } from '@app/platform/data/files.service';
import { toMediaUrl, toProxyUrl } from '@app/platform/data/urls';
import { fittingFontSize, toPrintableText } from '@app/shared/data/printed-text';
import { isStockImage } from '@common/branding';
import { Environment } from '@common/environment';
import type { EventVenue } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PDFPage } from 'pdf-lib';
import { toDataURL } from 'qrcode';

/** The place for the logo on the poster, in points from the bottom. */
const LOGO = { x: 446, y: 700, width: 100 };
const CODE = { x: 234, y: 324, width: 128 };
const MARGIN = 40;
const INK = [0.2, 0.2, 0.2] as const;
/** The width of the logo in pixels, so that it is sharp on paper even if it is a vector image. */
const LOGO_PIXELS = 600;

/** Makes the posters that a club puts up where visitors check in. */
@Injectable({ providedIn: 'root' })
export class VenuePosterService {
  private readonly files = inject(FilesService);

  /** The address to which the QR code of a venue leads. */
  link({ kestroUrl = '' }: Pick<EventVenue, 'kestroUrl'>): string {
    return `${Environment.checkInHost}/kestro/${encodeURIComponent(kestroUrl)}`;
  }

  drawCode(link: string): Promise<string> {
    return toDataURL(link, { width: 256, errorCorrectionLevel: 'M' });
  }

  async saveCode(club: ClubRecord, venue: EventVenue, code: string): Promise<void> {
    await this.files.save(`KestroQR_${club.club}_${venue.kestroUrl}.png`, await blobOf(code));
  }

  /** Downloads the poster. If the logo or the code can't be drawn, the poster is made without it. */
  async savePoster(club: ClubRecord, venue: EventVenue, code: string): Promise<void> {
    const { PDFDocument, StandardFonts, rgb } = await import('pdf-lib');
    const artwork = await fetch('assets/kestro/BrivelKestroPDFOneSite.pdf');
    const poster = await PDFDocument.load(await artwork.arrayBuffer());
    const page = poster.getPage(0);
    const font = await poster.embedFont(StandardFonts.Helvetica);
    const write = (text: string, x: number, y: number, wished: number) => {
      const own = toPrintableText(text, font);
      const size = fittingFontSize(own, font, { size: wished, maxWidth: page.getWidth() - x - MARGIN });
      page.drawText(own, { x, y, size, font, color: rgb(...INK) });
    };
    const draw = async (address: string, place: typeof LOGO) => {
      const picture = await poster.embedPng(address);
      drawAt(page, picture, place);
    };

    write(club.title, 226, 514, 12.5);
    write(venue.venueName, 226, 490, 12);
    const { groupIcon, branding } = club;
    if (branding.showLogo !== false && groupIcon && !isStockImage(groupIcon)) {
      await attempt(async () => draw(await pngOf(toProxyUrl(toMediaUrl(groupIcon))), LOGO));
    }
    await attempt(async () => {
      await draw(code, CODE);
      write(this.link(venue), 180, 229, 10);
    });
    const file = new Blob([(await poster.save()) as BlobPart], { type: 'application/pdf' });
    await this.files.save(`Kestro_${club.club}_${venue.kestroUrl}.pdf`, file);
  }
}

function drawAt(
  page: PDFPage,
  picture: Parameters<PDFPage['drawImage']>[0],
  { x, y, width }: typeof LOGO,
): void {
  page.drawImage(picture, { x, y, width, height: (width * picture.height) / picture.width });
}

/** Converts any image that the browser can show to PNG. */
async function pngOf(address: string): Promise<string> {
  const picture = new Image();
  picture.crossOrigin = 'anonymous';
  picture.src = address;
  await picture.decode();
  const { naturalWidth = 0, naturalHeight = 0 } = picture;
  const canvas = document.createElement('canvas');
  canvas.width = LOGO_PIXELS;
  canvas.height = Math.round((LOGO_PIXELS * (naturalHeight || 1)) / (naturalWidth || 1));
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

async function blobOf(address: string): Promise<Blob> {
  const bytes = Uint8Array.from(atob(address.split(',')[1] ?? ''), (sign) => sign.charCodeAt(0));
  return new Blob([bytes], { type: 'image/png' });
}

async function attempt(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.error('A part of the poster could not be drawn', error);
  }
}
