import { Directive, effect, ElementRef, inject, input, untracked } from '@angular/core';
import { NetworkService } from '@app/platform/data/network.service';
import { ClubService } from '@app/session/data/club.service';
import { Environment } from '@common/environment';

/**
 * Shows a picture or video from a social network, whose address soon expires. When it fails to load, call `updateDom()`
 * to show a stored copy.
 */
@Directive({ selector: '[appExpiryStore]', exportAs: 'expiryStore' })
export class ExpiryStoreDirective {
  private readonly clubs = inject(ClubService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly network = inject(NetworkService);
  private hasFailed = false;

  readonly mediaUrl = input<string | undefined>(undefined, { alias: 'appExpiryStore' });

  constructor() {
    effect(() => {
      const mediaUrl = untracked(this.mediaUrl);
      const isOnlineAgain = this.network.reconnectCount() > 0;
      if (!isOnlineAgain || !this.hasFailed || !mediaUrl) return;

      // Loading may have failed only because the device was offline, so try the original again.
      this.hasFailed = false;
      this.element.setAttribute('src', mediaUrl);
    });
  }

  async updateDom(): Promise<void> {
    this.hasFailed = true;
    const { host } = Environment.expiryStore;
    const mediaUrl = this.mediaUrl();
    if (!mediaUrl || !host) return;

    const copyUrl = this.getS3Url(this.getCleanName(mediaUrl));
    const hasCopy = await requestSucceeds(copyUrl, { method: 'HEAD', credentials: 'omit' });
    if (hasCopy) {
      this.showCopy(copyUrl);
    } else {
      await this.getImageFromStore();
    }
  }

  /** Asks the server to store a copy of the picture, and shows it. */
  async getImageFromStore(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const mediaUrl = this.mediaUrl();
    if (!mediaUrl || !club) {
      console.warn('No mediaUrl provided or club found');
      return;
    }

    const query = new URLSearchParams({ club, url: mediaUrl });
    const isStored = await requestSucceeds(`${Environment.expiryStore.copyService}/30Day?${query}`);
    if (isStored) {
      this.showCopy(this.getS3Url(this.getCleanName(mediaUrl)));
    } else {
      console.warn('No image found in store for: ', mediaUrl);
    }
  }

  getS3Url(name: string): string {
    const { club } = this.clubs.getCurrentClub();
    if (!club) throw new Error('No club found');
    return `${Environment.expiryStore.host}/cubbo-expiry-store/30day/${club}/${name}`;
  }

  /** The name of the file in a URL, without the query. */
  getCleanName(url: string): string {
    const nameAndQuery = url.slice(url.lastIndexOf('/') + 1);
    const [name = ''] = nameAndQuery.split('?');
    return name;
  }

  private showCopy(copyUrl: string): void {
    // If the copy itself fails to load, setting it again would cause an endless loop.
    const hasCopyFailed = this.element.getAttribute('src') === copyUrl;
    if (hasCopyFailed) return;

    this.hasFailed = false;
    if (this.element.hasAttribute('src')) {
      this.element.setAttribute('src', copyUrl);
    } else if (this.element.style.backgroundImage) {
      const escapedUrl = copyUrl.replace(/["\\\n]/g, encodeURIComponent);
      this.element.style.backgroundImage = `url("${escapedUrl}")`;
    }
  }
}

async function requestSucceeds(url: string, options?: RequestInit): Promise<boolean> {
  try {
    const response = await fetch(url, options);
    return response.ok;
  } catch {
    return false;
  }
}
