import { DestroyRef, Directive, effect, ElementRef, inject, input, untracked } from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { FileStoreService } from '../data/files/file-store.service';
import { largerThumbnail, smallerThumbnail } from '../data/files/thumbnails';

/**
 * Shows a picture in an `img`, or as the background of any other element. It tries the copy on the device first, then
 * the larger thumbnail and then the smaller thumbnail.
 *
 *     <div class="photo" [appStoreImage]="event.imageUrl"></div>
 */
@Directive({ selector: '[appStoreImage]' })
export class StoreImageDirective {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly files = inject(FileStoreService);
  private readonly network = inject(NetworkService);

  readonly url = input<string | undefined>(undefined, { alias: 'appStoreImage' });
  /** The number of the latest request for a picture. If a slow picture has an older number, it isn't displayed. */
  private latestRequest = 0;
  private hasFailed = false;

  constructor() {
    effect(() => void this.showPicture(this.url()));
    effect(() => {
      if (this.network.reconnectCount() && this.hasFailed) {
        void this.showPicture(untracked(this.url));
      }
    });
    inject(DestroyRef).onDestroy(() => this.latestRequest++);
  }

  private async showPicture(url = ''): Promise<void> {
    this.latestRequest++;
    const request = this.latestRequest;
    const isFirstRequest = request === 1;
    this.hasFailed = false;
    if (!url && !isFirstRequest) {
      this.removePicture();
    }
    if (!url || url.includes('data:image')) return;

    const [largeUrl, smallUrl] = getThumbnailUrls(url);
    const copyOnDevice = await this.files.getFulGenericPath(largeUrl);
    const workingUrl = await findLoadableUrl([copyOnDevice, largeUrl, smallUrl]);
    const isLatestRequest = request === this.latestRequest;
    if (isLatestRequest) {
      this.hasFailed = !workingUrl;
      this.displayPicture(workingUrl ?? largeUrl);
    }
    if (workingUrl && workingUrl !== copyOnDevice) {
      this.files.storeImageQueue(workingUrl);
    }
  }

  private removePicture(): void {
    if (this.element instanceof HTMLImageElement) {
      this.element.removeAttribute('src');
    } else {
      this.element.style.backgroundImage = '';
    }
  }

  private displayPicture(url: string): void {
    if (this.element instanceof HTMLImageElement) {
      this.element.src = url;
    } else {
      const escapedUrl = url.replace(/["\\\n]/g, encodeURIComponent);
      this.element.style.backgroundImage = `url("${escapedUrl}")`;
    }
  }
}

/** Returns the addresses of the large and the small thumbnail. Pictures from other websites have only one size. */
function getThumbnailUrls(url: string): [large: string, small?: string] {
  const safeUrl = toSafeImageUrl(url);
  const isOnOwnServer = safeUrl === toMediaUrl(url);
  return isOnOwnServer ? [largerThumbnail(safeUrl), smallerThumbnail(safeUrl)] : [safeUrl];
}

async function findLoadableUrl(urls: (string | undefined)[]): Promise<string | undefined> {
  for (const url of new Set(urls)) {
    const isLoadable = !!url && (await canLoadImage(url));
    if (isLoadable) return url;
  }
  return undefined;
}

async function canLoadImage(url: string): Promise<boolean> {
  const image = new Image();
  image.src = url;
  try {
    await image.decode();
    return true;
  } catch {
    return false;
  }
}
