import { inject, Injectable } from '@angular/core';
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
const SAME_TAP = 300;

interface Shape {
  heading: string;
  width: number;
  height: number;
  label: string;
  orientation?: Orientation;
}

/** The formats of pictures by their purpose. */
const shapes: Record<string, Shape> = {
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
@Injectable({ providedIn: 'root' })
export class WebImagesService extends SiteData<SiteImage[]> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly generalUtils = inject(GeneralUtilsService);

  private hasCopy = false;
  private lastPick = 0;

  get viewAllSiteImages(): Observable<SiteImage[] | undefined> {
    return this.view();
  }

  loadSiteImages(): Promise<boolean> {
    return this.load();
  }

  save(image: SiteImage): Promise<boolean> {
    return this.write((images) => [...images, image]);
  }

  delete({ uuid }: SiteImage): Promise<boolean> {
    return this.write((images) => images.filter((other) => other.uuid !== uuid));
  }

  /**
   * Finds a picture on a page, to edit or remove it. If it was deleted from the library, its data is derived from the
   * address. Returns an empty list for an empty address.
   */
  imagesAt(imgUrl: string | undefined): SiteImage[] {
    if (!imgUrl) return [];
    const known = this.held.value?.find((image) => image.imgUrl === imgUrl);
    const fileName = decodeUriSafely(imgUrl.split('/').pop() ?? '');
    const unknown = {
      uuid: imgUrl,
      fileSize: 0,
      aspectRatio: '',
      createdTimestamp: 0,
      tags: [],
      uploadedById: 0,
    };
    return [known ?? { ...unknown, imgUrl, fileName }];
  }

  /** Deletes a picture after a confirmation. Returns false if the person cancels. */
  async deleteImage(image: SiteImage): Promise<boolean> {
    const isVideo = image.tags[0] === 'video';
    const message = isVideo ? 'website.images.deleteVideo' : 'website.images.deleteImage';
    if (!(await this.alerts.confirm('website.sure', message, 'Delete'))) return false;
    return this.delete(image);
  }

  getHeadingFromPurpose(purpose: string): string {
    return Object.hasOwn(shapes, purpose) ? shapeOf(purpose).heading : `heading - ${purpose}`;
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
    if (Date.now() - this.lastPick < SAME_TAP) return;
    this.lastPick = Date.now();
    done(await this.setImage(files, purpose, tags, fileName));
  }

  /** Does the same, but returns the picture. If no file is given, the device asks for one. */
  async setImage(
    files: ChosenFiles | undefined,
    purpose: string,
    tags: string[],
    // Use the name only if it comes from the given selection. A file field may still contain the previous file.
    fileName = files && 'files' in files && !(files instanceof HTMLElement)
      ? files.files[0]?.name
      : undefined,
  ): Promise<SiteImage | undefined> {
    // Don't wait for the list if the device has to ask for a file, because browsers allow this only for a few seconds
    // after a tap.
    const loading = this.load();
    if (fileName) {
      await loading;
    }
    const { heading, width, height, label, orientation } = shapeOf(purpose);
    const club = this.clubs.getCurrentClub();
    const result = await this.cropper.getImage(
      files,
      club.dravoVoucherId,
      heading,
      width,
      height,
      'qsiteCoverImage',
      false,
      !!fileName,
      fileName && this.freeName(fileName),
      orientation,
    );
    const [main, thumb] = result && result !== 'removeImage' ? storedPaths(result.data) : [];
    if (!main || !result || result === 'removeImage') return undefined;

    await loading;
    const name = this.freeName(fileName || result.fileName || 'image.jpg');
    const image: SiteImage = {
      uuid: crypto.randomUUID(),
      imgUrl: mediaOf(main),
      ...(thumb && { imgThumbUrl: mediaOf(thumb) }),
      fileName: name,
      fileSize: result.compressedSize ?? 0,
      aspectRatio: result.orientation === 'portrait' ? '5 x 7' : label,
      createdTimestamp: Date.now(),
      tags: [purpose, ...tags],
      uploadedById: this.account.getCurrentUser().userAccountId,
    };
    await this.save(image);
    return image;
  }

  /** Adds a video from YouTube or Vimeo. The person enters its address. */
  async addVideoLink(purpose: string, tags: string[]): Promise<SiteImage | undefined> {
    const film = await this.modals.open(siteVideoLink, {}, { cssClass: 'smallLandscape' });
    if (!film) return undefined;

    await this.load();
    const image: SiteImage = {
      uuid: crypto.randomUUID(),
      imgUrl: film.image,
      imgThumbUrl: film.thumbnail,
      fileName: this.freeName(`${film.type}_${film.videoId}`),
      fileSize: film.duration,
      aspectRatio: film.type,
      createdTimestamp: film.created,
      tags: ['video', purpose, ...tags],
      uploadedById: this.account.getCurrentUser().userAccountId,
    };
    await this.save(image);
    return image;
  }

  /** Loads a picture from any address as a data URL. Returns undefined if this fails. */
  async toDataUrl(address: string): Promise<string | undefined> {
    try {
      const answer = await fetch(toProxyUrl(address));
      if (!answer.ok) return undefined;
      const content = await answer.blob();
      return await new Promise((resolve, reject) => {
        const reader = new FileReader();
        reader.addEventListener('load', () => resolve(String(reader.result)));
        reader.addEventListener('error', () => reject(reader.error ?? new Error('unreadable')));
        reader.readAsDataURL(content);
      });
    } catch {
      return undefined;
    }
  }

  protected async read(club: ClubRecord): Promise<boolean> {
    const images = await this.readFile<SiteImage[]>(club, FILE);
    if (images === false || !this.isCurrent(club)) return false;
    this.held.next(images ?? []);
    if (images && !this.hasCopy && this.writer.mayEdit(club)) {
      this.hasCopy = true;
      const day = this.dates.toFormat(Date.now(), 'yyyy-MM-dd');
      void this.writer.write(club, `site-images-saved${day}.json`, images);
    }
    return true;
  }

  /** Applies a change to the latest list, because others may have added pictures. */
  private write(change: (images: SiteImage[]) => SiteImage[]): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.turns.run(async () => {
      const latest = this.isCurrent(club) && (await this.readFile<SiteImage[]>(club, FILE));
      if (latest === false) return this.notSaved();

      const images = change(latest ?? []);
      // Send only the deleted pictures as the previous content, because the others never change and the list may be
      // long.
      const gone = latest?.filter((image) => !images.includes(image)) ?? [];
      if (!(await this.writer.write(club, FILE, images, gone))) return this.notSaved();

      if (this.isCurrent(club)) {
        this.held.next(images);
      }
      return true;
    });
  }

  /**
   * Returns a free file name: "team.photo.final.jpg" becomes "team.jpg", or "team (1).jpg" if this is already taken.
   */
  private freeName(fileName: string): string {
    const parts = fileName.split('.');
    const extension = parts.length > 1 ? `.${parts.at(-1)}` : '';
    let [first = ''] = parts;
    const taken = new Set(this.held.value?.map((image) => image.fileName));
    const isTaken = (name: string) => taken.has(name) || taken.has(name.replace('(', '_').replace(')', '_'));
    while (isTaken(first + extension)) {
      first = this.generalUtils.incrementFilename(first);
    }
    return first + extension;
  }
}

const shapeOf = (purpose: string) =>
  (Object.hasOwn(shapes, purpose) ? shapes[purpose] : undefined) ?? (shapes['default'] as Shape);

/** The paths of the uploaded picture and its thumbnail, in this order. */
function storedPaths(answer = ''): string[] {
  try {
    const paths = Object.values(JSON.parse(answer) as Record<string, string>).slice(0, 2);
    return paths[0]?.includes('-thumb') ? paths.reverse() : paths;
  } catch {
    return [];
  }
}

/** The address of an uploaded picture. */
export function storedImage(answer?: string): string | undefined {
  const [main] = storedPaths(answer);
  return main && mediaOf(main);
}

const mediaOf = (path: string) => {
  const [, below = ''] = path.split('assets/');
  return below ? `${Environment.mediaStorage}/${below}` : path;
};
