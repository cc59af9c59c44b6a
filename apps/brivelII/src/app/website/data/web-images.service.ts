import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { toProxyUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import type { Orientation } from '@app/shared/data/images/crop-delivery.service';
import { type ChosenFiles, CropperService } from '@app/shared/data/images/cropper.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { decodeUriSafely } from '@common/parse-url';
import type { ClubRecord } from '@common/wire/session';
import type { SiteImage } from '@common/wire/website';
import type { Observable } from 'rxjs';
import { siteVideoLink } from '../website.screens';
import { SiteData } from './site-data';

const FILE = 'site-images.json';
/** A second tap within this time is ignored. In milliseconds. */
const DOUBLE_TAP_MS = 300;

interface ImageFormat {
  heading: string;
  width: number;
  height: number;
  label: string;
  orientation?: Orientation;
}

/** The formats of pictures by their purpose. */
const IMAGE_FORMATS: Record<string, ImageFormat> = {
  reel: { heading: 'website.images.feature', width: 1280, height: 520, label: '1280 x 520' },
  cover: { heading: 'website.images.header', width: 1920, height: 780, label: '1280 x 520' },
  article: {
    heading: 'website.images.image',
    width: 840,
    height: 600,
    label: '7 x 5',
    orientation: 'landscape',
  },
  teamimage: { heading: 'website.images.image', width: 840, height: 600, label: '7 x 5' },
  articleHeader: { heading: 'website.images.image', width: 1460, height: 776, label: '32 x 17' },
  default: { heading: 'website.images.default', width: 1920, height: 780, label: '1280 x 520' },
};

/** Manages the pictures and videos of the club's website. */
@Service()
export class WebImagesService extends SiteData<SiteImage[]> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly generalUtils = inject(GeneralUtilsService);

  private hasBackup = false;
  private lastPickAt = 0;

  get viewAllSiteImages(): Observable<SiteImage[] | undefined> {
    return this.observeData();
  }

  loadSiteImages(): Promise<boolean> {
    return this.load();
  }

  save(image: SiteImage): Promise<boolean> {
    return this.changeImages((images) => [...images, image]);
  }

  delete({ uuid }: SiteImage): Promise<boolean> {
    return this.changeImages((images) => images.filter((other) => other.uuid !== uuid));
  }

  /**
   * Finds the picture with this address, as a list for `siteImageLibrary`. If it was deleted from the library, its data
   * is derived from the address. The list is empty if there is no address.
   */
  findImageAsList(imgUrl: string | undefined): SiteImage[] {
    if (!imgUrl) return [];

    const libraryImage = this.loadedData.value?.find((image) => image.imgUrl === imgUrl);
    if (libraryImage) return [libraryImage];

    const encodedName = imgUrl.split('/').pop() ?? '';
    const deletedImage: SiteImage = {
      uuid: imgUrl,
      fileSize: 0,
      aspectRatio: '',
      createdTimestamp: 0,
      tags: [],
      uploadedById: 0,
      imgUrl,
      fileName: decodeUriSafely(encodedName),
    };
    return [deletedImage];
  }

  /** Deletes a picture after a confirmation. Returns false if the person cancels. */
  async deleteImage(image: SiteImage): Promise<boolean> {
    const isVideo = image.tags[0] === 'video';
    const question = isVideo ? 'website.images.deleteVideo' : 'website.images.deleteImage';
    const isConfirmed = await this.alerts.confirm('website.sure', question, 'Delete');
    return isConfirmed ? this.delete(image) : false;
  }

  getHeadingFromPurpose(purpose: string): string {
    const isKnownPurpose = Object.hasOwn(IMAGE_FORMATS, purpose);
    return isKnownPurpose ? imageFormatFor(purpose).heading : `heading - ${purpose}`;
  }

  /**
   * Lets the person crop a picture, and adds it to the library. `done` is called without a picture if the person
   * cancels.
   */
  async startImagePick(
    files: ChosenFiles | undefined,
    fileName: string,
    purpose: string,
    tags: string[],
    done: (image?: SiteImage) => void,
  ): Promise<void> {
    const isDoubleTap = Date.now() - this.lastPickAt < DOUBLE_TAP_MS;
    if (isDoubleTap) return;

    this.lastPickAt = Date.now();
    const image = await this.setImage(files, purpose, tags, fileName);
    done(image);
  }

  /**
   * Lets the person crop a picture, adds it to the library, and returns it. If no file is given, the device asks for
   * one.
   */
  async setImage(
    files: ChosenFiles | undefined,
    purpose: string,
    tags: string[],
    fileName = selectedFileName(files),
  ): Promise<SiteImage | undefined> {
    // If the person still has to choose a file, don't wait for the list. Browsers only open the dialog for files within
    // a few seconds after a tap.
    const loading = this.load();
    if (fileName) {
      await loading;
    }
    const format = imageFormatFor(purpose);
    const result = await this.cropper.chooseAndCropPicture(files, {
      id: this.clubs.getCurrentClub().dravoVoucherId,
      title: format.heading,
      width: format.width,
      height: format.height,
      whose: 'qsiteCoverImage',
      fileName: fileName && this.findUnusedName(fileName),
      orientation: format.orientation,
    });
    if (!result || result === 'removeImage') return undefined;
    const [imagePath, thumbnailPath] = uploadedImagePaths(result.data);
    if (!imagePath) return undefined;

    await loading;
    const image: SiteImage = {
      uuid: crypto.randomUUID(),
      imgUrl: mediaUrl(imagePath),
      ...(thumbnailPath && { imgThumbUrl: mediaUrl(thumbnailPath) }),
      fileName: this.findUnusedName(fileName || result.fileName || 'image.jpg'),
      fileSize: result.compressedSize ?? 0,
      aspectRatio: result.orientation === 'portrait' ? '5 x 7' : format.label,
      createdTimestamp: Date.now(),
      tags: [purpose, ...tags],
      uploadedById: this.account.getCurrentUser().userAccountId,
    };
    await this.save(image);
    return image;
  }

  /** Adds a video from YouTube or Vimeo. The person enters its address. */
  async addVideoLink(purpose: string, tags: string[]): Promise<SiteImage | undefined> {
    const video = await this.modals.open(siteVideoLink, {});
    if (!video) return undefined;

    await this.load();
    const image: SiteImage = {
      uuid: crypto.randomUUID(),
      imgUrl: video.image,
      imgThumbUrl: video.thumbnail,
      fileName: this.findUnusedName(`${video.type}_${video.videoId}`),
      // The library stores the length of a video in this field.
      fileSize: video.duration,
      aspectRatio: video.type,
      createdTimestamp: video.created,
      tags: ['video', purpose, ...tags],
      uploadedById: this.account.getCurrentUser().userAccountId,
    };
    await this.save(image);
    return image;
  }

  /** Loads a picture from any address as a data URL. Returns undefined if this fails. */
  async toDataUrl(address: string): Promise<string | undefined> {
    try {
      const response = await fetch(toProxyUrl(address));
      if (!response.ok) return undefined;
      const content = await response.blob();
      return await readAsDataUrl(content);
    } catch {
      return undefined;
    }
  }

  protected async loadForClub(club: ClubRecord): Promise<boolean> {
    const images = await this.readFile<SiteImage[]>(club, FILE);
    if (images === false || !this.isCurrentClub(club)) return false;

    this.loadedData.next(images ?? []);
    const needsBackup = images && !this.hasBackup && this.writer.canEditSite(club);
    if (needsBackup) {
      this.hasBackup = true;
      const day = this.dates.toFormat(Date.now(), 'yyyy-MM-dd');
      void this.writer.writeFile(club, `site-images-saved${day}.json`, images);
    }
    return true;
  }

  /** Applies a change to the latest list, because others may have added pictures. */
  private changeImages(change: (images: SiteImage[]) => SiteImage[]): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.saveQueue.run(async () => {
      if (!this.isCurrentClub(club)) return this.showNotSaved();
      const latestImages = await this.readFile<SiteImage[]>(club, FILE);
      if (latestImages === false) return this.showNotSaved();

      const newImages = change(latestImages ?? []);
      // Send only the deleted pictures as the previous content. Pictures in the list never change, and the whole list
      // may be long.
      const deletedImages = latestImages?.filter((image) => !newImages.includes(image)) ?? [];
      const isSaved = await this.writer.writeFile(club, FILE, newImages, deletedImages);
      if (!isSaved) return this.showNotSaved();

      if (this.isCurrentClub(club)) {
        this.loadedData.next(newImages);
      }
      return true;
    });
  }

  /**
   * Returns a free file name: "team.photo.final.jpg" becomes "team.jpg", or "team (1).jpg" if this is already taken.
   */
  private findUnusedName(fileName: string): string {
    const nameParts = fileName.split('.');
    const extension = nameParts.length > 1 ? `.${nameParts.at(-1)}` : '';
    let [baseName = ''] = nameParts;
    const usedNames = new Set(this.loadedData.value?.map((image) => image.fileName));
    // Some stored names contain "_" in place of brackets.
    const isUsed = (name: string) =>
      usedNames.has(name) || usedNames.has(name.replace('(', '_').replace(')', '_'));
    while (isUsed(baseName + extension)) {
      baseName = this.generalUtils.incrementFilename(baseName);
    }
    return baseName + extension;
  }
}

function imageFormatFor(purpose: string): ImageFormat {
  const isKnownPurpose = Object.hasOwn(IMAGE_FORMATS, purpose);
  return IMAGE_FORMATS[isKnownPurpose ? purpose : 'default'] as ImageFormat;
}

/** The name of the selected file. A file field is ignored, because it may still contain the previous file. */
function selectedFileName(files: ChosenFiles | undefined): string | undefined {
  if (!files || !('files' in files) || files instanceof HTMLElement) return undefined;
  return files.files[0]?.name;
}

function readAsDataUrl(content: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => resolve(String(reader.result)));
    reader.addEventListener('error', () => reject(reader.error ?? new Error('unreadable')));
    reader.readAsDataURL(content);
  });
}

/** Reads two paths from the server's reply: first that of the uploaded picture, then that of its thumbnail. */
function uploadedImagePaths(reply = ''): string[] {
  try {
    const paths = Object.values(JSON.parse(reply) as Record<string, string>).slice(0, 2);
    const isThumbnailFirst = paths[0]?.includes('-thumb');
    return isThumbnailFirst ? paths.reverse() : paths;
  } catch {
    return [];
  }
}

/** Reads the address of an uploaded picture from the server's reply. */
export function uploadedImageUrl(reply?: string): string | undefined {
  const [imagePath] = uploadedImagePaths(reply);
  return imagePath ? mediaUrl(imagePath) : undefined;
}

/** The public address of an uploaded file. */
function mediaUrl(path: string): string {
  const [, pathInStorage = ''] = path.split('assets/');
  return pathInStorage ? `${Environment.mediaStorage}/${pathInStorage}` : path;
}
