import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { toBase64 } from '@app/platform/data/device-files.service';
import { HttpService } from '@app/platform/data/http.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { black } from '@common/posts/basics';
import { cleanFileName } from '@common/uploads';
import { firstValueFrom } from 'rxjs';
import type { Size } from './crop-view';
import { ImageCompressionService } from './image-compression.service';
import { isPaleLogo } from './pale-logo';

/** The purpose of a picture, which decides where it is uploaded. */
export type ImagePurpose =
  | 'profile'
  | 'chat'
  | 'event'
  | 'newGroupImage'
  | 'editNewEvent'
  | 'teamPic'
  | 'logo'
  | 'cover'
  | 'voucherImage'
  | 'qsiteCoverImage'
  | 'qsiteSponsorLogo';

export type Orientation = 'landscape' | 'portrait';

/** The result of a cropped picture. The purpose of the picture decides which fields are set. */
export interface CropResult {
  /** The server's answer to the upload. */
  data?: string;
  /** The size in bytes. */
  compressedSize?: number;
  orientation?: Orientation;
  /** The picture as a Base64 PNG, for a record that isn't created yet. */
  imageData?: string;
  canvas?: HTMLCanvasElement;
  /** The file name of the original picture. */
  fileName?: string;
}

export interface CropPurpose extends Size {
  whose: ImagePurpose;
  /** The id of the member, chat, event or club to which the picture belongs. */
  updateId: number;
  fileName: string;
  roundCrop: boolean;
  orientation?: Orientation;
}

/** Draws the part of the picture in the frame. */
export type Cut = (wish: { exact?: Size; most?: number; fill?: string }) => HTMLCanvasElement;

const largest = 720;
const eventImages = 'brivel/EventFixture/UpdateImage.do';

/** Reads the address of an event's picture from the server's answer. */
export const eventImageOf = (data: string) =>
  (JSON.parse(data) as { eventFixtureImageUrl?: string }).eventFixtureImageUrl;

/** Whether the picture may be smaller than its frame, as sponsors' logos and cover images may. */
export const isLoose = (whose: ImagePurpose): boolean =>
  whose === 'qsiteSponsorLogo' || whose === 'qsiteCoverImage';

/** Whether the whole picture is visible at first. Logos can have any shape. */
export const startsWhole = (whose: ImagePurpose): boolean => whose === 'qsiteSponsorLogo' || whose === 'logo';

/** Uploads cropped pictures. */
@Injectable({ providedIn: 'root' })
export class CropDeliveryService {
  private readonly alerts = inject(AlertsService);
  private readonly images = inject(ImageCompressionService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly account = inject(UserAccountService);

  /** True if an upload takes so long that the app no longer blocks the page. */
  isLate = false;

  /** Crops and uploads a picture. If the upload fails, it shows an error message and returns undefined. */
  async deliver(cut: Cut, purpose: CropPurpose): Promise<CropResult | undefined> {
    const { whose, width, height, updateId, fileName, roundCrop, orientation } = purpose;
    const exact = { width, height };
    const wish = isLoose(whose)
      ? { exact, fill: groundOf(whose, fileName, () => cut({ exact })) }
      : { most: largest };
    const canvas = roundCrop ? circle(cut(wish)) : cut(wish);
    if (whose === 'logo') return { canvas };
    if (isLoose(whose)) return this.makeWebsiteImage(canvas, purpose);

    const imageData = await toBase64(await toFile(canvas, 'image/png'));
    const image = encodeURIComponent(imageData);
    const upload = async (address: string, fields: Record<string, string | number>) => {
      const result = await this.upload(address, fields);
      return result && { ...result, compressedSize: 0, orientation };
    };
    if (whose === 'profile') {
      return upload('brivel/UserProfile/S3SetProfileImage.do', {
        userAccountId: updateId,
        imageDataString: image,
      });
    }
    if (whose === 'chat') {
      return upload('brivel/Conversation/UpdateConversationImage.do', {
        conversationId: updateId,
        imageData: image,
      });
    }
    if (whose === 'event') return upload(eventImages, { eventFixtureId: updateId, imageData: image });
    return { imageData };
  }

  /** Uploads the picture of a new event, which was cropped before the event existed. Returns its address. */
  async sendEventImage(eventFixtureId: number, imageData: string): Promise<string | undefined> {
    const image = encodeURIComponent(imageData.replace(/^data:[^,]*,/, ''));
    const fields = { eventFixtureId, imageData: image };
    // The event's form is already closing, so the error message tells people to add the photo again.
    const result = await this.upload(eventImages, fields, undefined, 'crop.failedEvent');
    return result?.data && eventImageOf(result.data);
  }

  /**
   * Uploads the picture of a team or group and returns its address. After `hold` milliseconds, the upload no longer
   * blocks the page.
   */
  async sendTeamImage(contactLabelId: number, imageData: string, hold?: number): Promise<string | undefined> {
    const image = encodeURIComponent(imageData.replace(/^data:[^,]*,/, ''));
    const fields = { contactLabelId, imageData: image };
    const result = await this.upload('brivel/ContactLabel/UpdateImage.do', fields, hold);
    return (
      result?.data && (JSON.parse(result.data) as { contactLabelImageUrl?: string }).contactLabelImageUrl
    );
  }

  /** Uploads a picture for the club's website, with a small version for lists. */
  private async makeWebsiteImage(
    canvas: HTMLCanvasElement,
    { whose, fileName, updateId, orientation }: CropPurpose,
  ): Promise<CropResult | undefined> {
    const clean = cleanFileName(fileName);
    const name = clean.replace(/\.[^.]*$/, '');
    const type = typeOf(fileName);
    const source = await toFile(canvas, type);
    const [main, thumb] = await this.loader.withLoader(
      () =>
        Promise.all([
          this.images.compress({ picture: source, type, quality: 0.8, target: 150_000 }),
          this.images.compress({
            picture: source,
            // A logo may have a transparent background, which a JPEG would lose.
            type: whose === 'qsiteSponsorLogo' ? type : 'image/jpeg',
            quality: 1,
            longest: 240,
            target: 15_000,
          }),
        ]),
      20_000,
      { offline: true, spinner: 'bubbles' },
    );
    if (!main || !thumb) {
      console.error('cover Optimization failed');
      return this.failed();
    }

    const result = await this.upload('/brivel/Websites/Upload.do', {
      directoryFromId: updateId,
      fileName: encodeURIComponent(name),
      fileExtension: type === 'image/png' ? '.png' : '.jpeg',
      mainName: encodeURIComponent(name),
      thumbName: encodeURIComponent(`${name}-thumb`),
      imageDataString: encodeURIComponent(await toBase64(main)),
      thumbImageDataString: encodeURIComponent(await toBase64(thumb)),
    });
    return result && { ...result, compressedSize: main.size, orientation };
  }

  private async upload(
    address: string,
    fields: Record<string, string | number>,
    hold = 40_000,
    failure?: string,
  ): Promise<CropResult | undefined> {
    // The hash proves who sends the request. `fields` only say to whom the picture belongs.
    const userHash = encodeURIComponent(this.account.getCurrentUser().userHash);
    this.isLate = false;
    try {
      let answer: Promise<string> | undefined;
      const post = () => (answer = firstValueFrom(this.http.brivelPost(address, { ...fields, userHash })));
      const held = this.loader.withLoader(post, hold, { spinner: 'bubbles' }).catch((error: unknown) => {
        if (!answer || !(error instanceof TimeOutError)) throw error;
        this.isLate = true;
        return answer;
      });
      const data = (await held).trim();
      return data && data !== 'error' ? { data } : await this.failed(failure);
    } catch (error) {
      console.warn('A picture could not be saved', error);
      return this.failed(failure);
    }
  }

  private async failed(text = 'crop.failedMessage'): Promise<undefined> {
    void this.alerts.showMessage('crop.failed', text);
  }
}

/** The type in which a picture is saved. A name with several dots isn't reliable, so the picture becomes a JPEG. */
const typeOf = (fileName: string) =>
  /^[^.]+\.png$/i.test(cleanFileName(fileName)) ? 'image/png' : 'image/jpeg';

/** The background colour of a picture. Sponsors' logos usually stand on white, so pale ones get a black background. */
function groundOf(whose: ImagePurpose, fileName: string, bare: () => HTMLCanvasElement): string | undefined {
  if (whose === 'qsiteSponsorLogo' && isPaleLogo(bare())) return black;
  return typeOf(fileName) === 'image/png' ? undefined : '#ffffff';
}

/** Removes everything outside the largest possible circle. */
function circle(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const { width, height } = canvas;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('!context');

  context.resetTransform();
  context.globalCompositeOperation = 'destination-in';
  context.beginPath();
  context.arc(width / 2, height / 2, Math.min(width, height) / 2, 0, Math.PI * 2);
  context.fill();
  return canvas;
}

function toFile(canvas: HTMLCanvasElement, type: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('No picture'))), type, 1);
  });
}
