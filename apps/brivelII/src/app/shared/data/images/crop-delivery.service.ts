import { inject, Service } from '@angular/core';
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
export type DrawCrop = (wish: { exact?: Size; most?: number; fill?: string }) => HTMLCanvasElement;

const MAX_IMAGE_SIDE = 720;
const COMPRESSION_TIMEOUT_MS = 20_000;
const EVENT_IMAGE_PATH = 'brivel/EventFixture/UpdateImage.do';

/** Where pictures of existing records are uploaded, and how the server calls the fields. */
const uploadTargets: Partial<Record<ImagePurpose, { path: string; idField: string; imageField: string }>> = {
  profile: {
    path: 'brivel/UserProfile/S3SetProfileImage.do',
    idField: 'userAccountId',
    imageField: 'imageDataString',
  },
  chat: {
    path: 'brivel/Conversation/UpdateConversationImage.do',
    idField: 'conversationId',
    imageField: 'imageData',
  },
  event: { path: EVENT_IMAGE_PATH, idField: 'eventFixtureId', imageField: 'imageData' },
};

/** Reads the address of an event's picture from the server's answer. */
export const eventImageUrlFromAnswer = (data: string) =>
  (JSON.parse(data) as { eventFixtureImageUrl?: string }).eventFixtureImageUrl;

/** Whether the picture may be smaller than its frame, as sponsors' logos and cover images may. */
export const canBeSmallerThanFrame = (whose: ImagePurpose): boolean =>
  whose === 'qsiteSponsorLogo' || whose === 'qsiteCoverImage';

/** Whether the whole picture is visible at first. Logos can have any shape. */
export const startsFullyVisible = (whose: ImagePurpose): boolean =>
  whose === 'qsiteSponsorLogo' || whose === 'logo';

/** Uploads cropped pictures. */
@Service()
export class CropDeliveryService {
  private readonly alerts = inject(AlertsService);
  private readonly images = inject(ImageCompressionService);
  private readonly http = inject(HttpService);
  private readonly loader = inject(LoaderService);
  private readonly account = inject(UserAccountService);

  /** True if an upload takes so long that the app no longer blocks the page. */
  isUploadSlow = false;

  /** Crops and uploads a picture. If the upload fails, it shows an error message and returns undefined. */
  async cropAndUpload(drawCrop: DrawCrop, purpose: CropPurpose): Promise<CropResult | undefined> {
    const { whose, updateId, orientation } = purpose;
    const canvas = drawForPurpose(drawCrop, purpose);
    if (whose === 'logo') return { canvas };
    if (canBeSmallerThanFrame(whose)) return this.uploadWebsiteImage(canvas, purpose);

    const imageData = await toBase64(await canvasToBlob(canvas, 'image/png'));
    const target = uploadTargets[whose];
    if (!target) return { imageData };

    const fields = { [target.idField]: updateId, [target.imageField]: encodeURIComponent(imageData) };
    const result = await this.upload(target.path, fields);
    return result && { ...result, compressedSize: 0, orientation };
  }

  /** Uploads the picture of a new event, which was cropped before the event existed. Returns its address. */
  async uploadEventImage(eventFixtureId: number, imageData: string): Promise<string | undefined> {
    const fields = { eventFixtureId, imageData: encodeImageData(imageData) };
    // The event's form is already closing, so the error message tells people to add the photo again.
    const result = await this.upload(EVENT_IMAGE_PATH, fields, undefined, 'crop.failedEvent');
    return result?.data && eventImageUrlFromAnswer(result.data);
  }

  /**
   * Uploads the picture of a team or group and returns its address. After `blockingMs`, people can use the page again
   * while the upload continues.
   */
  async uploadTeamImage(
    contactLabelId: number,
    imageData: string,
    blockingMs?: number,
  ): Promise<string | undefined> {
    const fields = { contactLabelId, imageData: encodeImageData(imageData) };
    const result = await this.upload('brivel/ContactLabel/UpdateImage.do', fields, blockingMs);
    if (!result?.data) return undefined;

    const { contactLabelImageUrl } = JSON.parse(result.data) as { contactLabelImageUrl?: string };
    return contactLabelImageUrl;
  }

  /** Uploads a picture for the club's website, with a small version for lists. */
  private async uploadWebsiteImage(
    canvas: HTMLCanvasElement,
    { whose, fileName, updateId, orientation }: CropPurpose,
  ): Promise<CropResult | undefined> {
    const type = imageTypeOf(fileName);
    const picture = await canvasToBlob(canvas, type);
    // A logo may have a transparent background, which a JPEG would lose.
    const thumbnailType = whose === 'qsiteSponsorLogo' ? type : 'image/jpeg';
    const [image, thumbnail] = await this.loader.withLoader(
      () =>
        Promise.all([
          this.images.compress({ picture, type, quality: 0.8, maxBytes: 150_000 }),
          this.images.compress({ picture, type: thumbnailType, quality: 1, maxSide: 240, maxBytes: 15_000 }),
        ]),
      COMPRESSION_TIMEOUT_MS,
      { offline: true, spinner: 'bubbles' },
    );
    if (!image || !thumbnail) {
      console.error('cover Optimization failed');
      return this.showFailure();
    }

    const name = cleanFileName(fileName).replace(/\.[^.]*$/, '');
    const result = await this.upload('/brivel/Websites/Upload.do', {
      directoryFromId: updateId,
      fileName: encodeURIComponent(name),
      fileExtension: type === 'image/png' ? '.png' : '.jpeg',
      mainName: encodeURIComponent(name),
      thumbName: encodeURIComponent(`${name}-thumb`),
      imageDataString: encodeURIComponent(await toBase64(image)),
      thumbImageDataString: encodeURIComponent(await toBase64(thumbnail)),
    });
    return result && { ...result, compressedSize: image.size, orientation };
  }

  private async upload(
    path: string,
    fields: Record<string, string | number>,
    blockingMs = 40_000,
    errorMessage?: string,
  ): Promise<CropResult | undefined> {
    try {
      const answer = await this.postWithLoader(path, fields, blockingMs);
      const data = answer.trim();
      const isSaved = data && data !== 'error';
      return isSaved ? { data } : await this.showFailure(errorMessage);
    } catch (error) {
      console.warn('A picture could not be saved', error);
      return this.showFailure(errorMessage);
    }
  }

  /** Blocks the page with a loader. If this takes longer than `blockingMs`, the upload continues without the loader. */
  private async postWithLoader(
    path: string,
    fields: Record<string, string | number>,
    blockingMs: number,
  ): Promise<string> {
    // The hash proves who sends the request. `fields` only say to whom the picture belongs.
    const userHash = encodeURIComponent(this.account.getCurrentUser().userHash);
    this.isUploadSlow = false;
    let answer: Promise<string> | undefined;
    const post = () => {
      answer = firstValueFrom(this.http.brivelPost(path, { ...fields, userHash }));
      return answer;
    };
    try {
      return await this.loader.withLoader(post, blockingMs, { spinner: 'bubbles' });
    } catch (error) {
      if (!answer || !(error instanceof TimeOutError)) throw error;
      this.isUploadSlow = true;
      return answer;
    }
  }

  private async showFailure(message = 'crop.failedMessage'): Promise<undefined> {
    void this.alerts.showMessage('crop.failed', message);
  }
}

/** The type in which a picture is saved. A name with several dots isn't reliable, so the picture becomes a JPEG. */
const imageTypeOf = (fileName: string) =>
  /^[^.]+\.png$/i.test(cleanFileName(fileName)) ? 'image/png' : 'image/jpeg';

/** The background colour of a picture. Sponsors' logos usually stand on white, so pale ones get a black background. */
function backgroundColourOf(
  whose: ImagePurpose,
  fileName: string,
  drawWithoutBackground: () => HTMLCanvasElement,
): string | undefined {
  if (whose === 'qsiteSponsorLogo' && isPaleLogo(drawWithoutBackground())) return black;
  const canBeTransparent = imageTypeOf(fileName) === 'image/png';
  return canBeTransparent ? undefined : '#ffffff';
}

function drawForPurpose(drawCrop: DrawCrop, purpose: CropPurpose): HTMLCanvasElement {
  const { whose, width, height, fileName, roundCrop } = purpose;
  if (canBeSmallerThanFrame(whose)) {
    const exact = { width, height };
    const fill = backgroundColourOf(whose, fileName, () => drawCrop({ exact }));
    return cropToShape(drawCrop({ exact, fill }), roundCrop);
  }
  return cropToShape(drawCrop({ most: MAX_IMAGE_SIDE }), roundCrop);
}

const cropToShape = (canvas: HTMLCanvasElement, isRound: boolean) =>
  isRound ? cropToCircle(canvas) : canvas;

/** Prepares a Base64 text, which may begin like a data URL, for a request. */
const encodeImageData = (imageData: string) => encodeURIComponent(imageData.replace(/^data:[^,]*,/, ''));

/** Removes everything outside the largest possible circle. */
function cropToCircle(canvas: HTMLCanvasElement): HTMLCanvasElement {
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

function canvasToBlob(canvas: HTMLCanvasElement, type: string): Promise<Blob> {
  return new Promise((resolve, reject) => {
    const finish = (blob: Blob | null) => {
      if (blob) {
        resolve(blob);
      } else {
        reject(new Error('No picture'));
      }
    };
    const bestQuality = 1;
    canvas.toBlob(finish, type, bestQuality);
  });
}
