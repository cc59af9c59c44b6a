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
  private readonly fss = inject(FileStoreService);
  private readonly network = inject(NetworkService);

  readonly url = input<string | undefined>(undefined, { alias: 'appStoreImage' });
  /** Grows by one for each new picture. A picture that loads slowly can so find out that it is no longer wanted. */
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
    const turn = ++this.latestRequest;
    this.hasFailed = false;
    if (!url && turn > 1) {
      this.removePicture();
    }
    if (!url || url.includes('data:image')) return;

    const address = toSafeImageUrl(url);
    // Pictures from other websites have only one size.
    const isOurs = address === toMediaUrl(url);
    const [larger, smaller] = isOurs ? [largerThumbnail(address), smallerThumbnail(address)] : [address];
    const copy = await this.fss.getFulGenericPath(larger);
    for (const source of new Set([copy, larger, smaller])) {
      if (!source || !(await canLoadImage(source))) continue;
      if (turn === this.latestRequest) {
        this.displayPicture(source);
      }
      if (source !== copy) {
        this.fss.storeImageQueue(source);
      }
      return;
    }
    if (turn !== this.latestRequest) return;

    this.hasFailed = true;
    this.displayPicture(larger);
  }

  private removePicture(): void {
    if (this.element instanceof HTMLImageElement) {
      this.element.removeAttribute('src');
    } else {
      this.element.style.backgroundImage = '';
    }
  }

  private displayPicture(source: string): void {
    if (this.element instanceof HTMLImageElement) {
      this.element.src = source;
    } else {
      this.element.style.backgroundImage = `url("${source.replace(/["\\\n]/g, encodeURIComponent)}")`;
    }
  }
}

function canLoadImage(source: string): Promise<boolean> {
  const image = new Image();
  image.src = source;
  return image.decode().then(
    () => true,
    () => false,
  );
}
