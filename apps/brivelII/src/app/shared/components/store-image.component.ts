import { Component, computed, input, linkedSignal, output } from '@angular/core';
import { isStockImage } from '@common/branding';
import { mediaAddress } from '@app/platform/data/addresses';
import { Environment } from '@common/environment';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { IonIcon } from '@ionic/angular';
import { addIcons } from 'ionicons';
import { shieldOutline } from 'ionicons/icons';

/** A picture of a member, a club or a chat: the device's copy when there is one, else the remote address. */
@Component({
  selector: 'app-store-image',
  imports: [IonIcon],
  template: `
    @if (address(); as address) {
      @if (notAvatar() && isStock()) {
        <ion-icon name="shield-outline" />
      } @else {
        <img
          [src]="address"
          [alt]="alt()"
          [attr.crossorigin]="proxy() ? 'anonymous' : null"
          [class.img-loaded]="loaded() === address"
          (load)="show(address)"
          (error)="tryNext()"
        />
      }
    }
  `,
  styles: `
    :host {
      display: contents;
      border-radius: inherit;
    }
    img {
      inline-size: 100%;
      block-size: 100%;
      border-radius: inherit;
      object-fit: cover;
      opacity: 0;
      transition: opacity var(--quick);
    }
    .img-loaded {
      opacity: 1;
    }
    :host(.whole) img {
      border-radius: 0;
      object-fit: contain;
    }
  `,
  host: { '[class.whole]': 'notAvatar()' },
})
export class StoreImageComponent {
  readonly contact = input<Partial<Contact>>();
  readonly club = input<ClubRecord>();
  readonly conversation = input<{ image?: string; localImage?: string }>();
  readonly attachment = input<{ imageSource?: string; localImageSource?: string }>();
  readonly collectionName = input('contacts');
  /** Shown instead of the record's own remote address. */
  readonly liveSourceChanger = input<string>();
  /** Asks the server for the picture, so that the app may draw it on a canvas. */
  readonly proxy = input(false);
  readonly dontCache = input(false);
  /** Keeps its proportions, as a club's logo does. */
  readonly notAvatar = input(false);
  readonly size = input('regular');
  readonly alt = input('');
  readonly loadFunc = input<() => void>();
  /** No address brought a picture. */
  readonly failed = output();

  private readonly localSource = computed(
    () =>
      this.contact()?.localPortraitSource ??
      this.conversation()?.localImage ??
      this.attachment()?.localImageSource,
  );
  private readonly liveSource = computed(
    () =>
      this.liveSourceChanger() ??
      this.contact()?.portraitSource ??
      this.club()?.branding.logo ??
      this.conversation()?.image ??
      this.attachment()?.imageSource,
  );
  /** In the order in which they are tried. */
  private readonly addresses = computed(() => {
    const live = this.liveSource();
    const remote = live ? [mediaAddress(live), mediaAddress(otherThumbnail(live))] : [];
    if (this.proxy()) return remote.map(proxied);
    const local = this.localSource();
    return [...new Set(local ? [local, ...remote] : remote)];
  });
  private readonly attempt = linkedSignal({ source: this.addresses, computation: () => 0 });

  protected readonly address = computed(() => this.addresses()[this.attempt()]);
  protected readonly isStock = computed(() => isStockImage(this.address()));
  protected readonly loaded = linkedSignal({ source: this.addresses, computation: () => '' });

  constructor() {
    addIcons({ shieldOutline });
  }

  protected show(address: string): void {
    this.loaded.set(address);
    this.loadFunc()?.();
  }

  protected tryNext(): void {
    this.attempt.update((attempt) => attempt + 1);
    if (!this.address()) this.failed.emit();
  }
}

/** Media have two thumbnails: a small "a" and a larger "b". */
function otherThumbnail(address: string): string {
  if (address.includes('b.png')) return address.replace('b.png', 'a.png');
  return address.replace('a.png', 'b.png');
}

function proxied(address: string): string {
  const escaped = address.replace(/[&#+]/g, encodeURIComponent);
  return `${Environment.webHost}/brivel/proxy/imgProxy.jsp?imgURL=${escaped}`;
}
