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
      // Loading may have failed only because the device was offline, so try the original again.
      if (!this.network.reconnectCount() || !this.hasFailed || !mediaUrl) return;
      this.hasFailed = false;
      this.element.setAttribute('src', mediaUrl);
    });
  }

  async updateDom(): Promise<void> {
    this.hasFailed = true;
    const { host } = Environment.expiryStore;
    const mediaUrl = this.mediaUrl();
    if (!mediaUrl || !host) return;

    const copy = this.getS3Url(this.getCleanName(mediaUrl));
    const isThere = await requestSucceeds(copy, { method: 'HEAD', credentials: 'omit' });
    if (isThere) {
      this.showCopy(copy);
    } else {
      await this.getImageFromStore();
    }
  }

  /** Asks the server to store a copy of the picture, and shows it. */
  async getImageFromStore(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const mediaUrl = this.mediaUrl();
    if (!mediaUrl || !club) return console.warn('No mediaUrl provided or club found');
    const query = new URLSearchParams({ club, url: mediaUrl });
    if (await requestSucceeds(`${Environment.expiryStore.copyService}/30Day?${query}`)) {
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

  getCleanName(address: string): string {
    return address.slice(address.lastIndexOf('/') + 1).split('?')[0] ?? '';
  }

  private showCopy(copy: string): void {
    // If the copy itself fails to load, setting it again would cause an endless loop.
    if (this.element.getAttribute('src') === copy) return;
    this.hasFailed = false;
    if (this.element.hasAttribute('src')) {
      this.element.setAttribute('src', copy);
    } else if (this.element.style.backgroundImage) {
      this.element.style.backgroundImage = `url("${copy.replace(/["\\\n]/g, encodeURIComponent)}")`;
    }
  }
}

const requestSucceeds = (address: string, options?: RequestInit) =>
  fetch(address, options).then(
    ({ ok }) => ok,
    () => false,
  );
