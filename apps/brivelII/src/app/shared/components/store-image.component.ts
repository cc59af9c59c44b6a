import { Component, computed, inject, input, linkedSignal, output } from '@angular/core';
import { shieldOutline } from '@app/platform/data/first-icons';
import { NetworkService } from '@app/platform/data/network.service';
import { toMediaUrl, toProxyUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { LocalImageField, StoreCollection } from '@app/session/data/store/schema';
import { ionic } from '@app/shared/ionic';
import { isStockImage } from '@common/branding';
import type { Attachment } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { addIcons } from 'ionicons';
import { FileStoreService } from '../data/files/file-store.service';
import type { ImageRowRef, PictureCollection } from '../data/files/image-row-ref';
import { otherThumbnail } from '../data/files/thumbnails';

interface Picture {
  /** The server's address, and the path of the device's copy. */
  live?: string;
  local?: string;
  /** The row that is told where the copy is. */
  rowRef?: ImageRowRef;
}

/** A picture of a member, a club or a chat: the device's copy when there is one, else the remote address. */
@Component({
  selector: 'app-store-image',
  imports: [ionic],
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
          (load)="loadedStored(address)"
          (error)="tryNext(address)"
        />
        @if (!notAvatar() && loaded() !== address) {
          <span class="ring"></span>
        }
      }
    }
  `,
  styleUrl: './store-image.component.css',
  host: { '[class.whole]': 'notAvatar()' },
})
export class StoreImageComponent {
  private readonly fss = inject(FileStoreService);
  private readonly network = inject(NetworkService);

  readonly contact = input<Partial<Contact>>();
  readonly club = input<Partial<ClubRecord>>();
  readonly conversation = input<{ conversationId?: number; image?: string; localImage?: string }>();
  /** Of a message, in the conversation beside it. */
  readonly attachment = input<Attachment>();
  /** Where the record is kept: the signed-in person's own is in "user". */
  readonly collectionName = input<string>(StoreCollection.CONTACTS);
  /** Shown instead of the record's own remote address. */
  readonly liveSourceChanger = input<string>();
  /** Asks the server for the picture, so that the app may draw it on a canvas. */
  readonly proxy = input(false);
  /** For a picture that may still change, such as a logo that isn't saved. */
  readonly dontCache = input(false);
  /** Keeps its proportions, as a club's logo does. */
  readonly notAvatar = input(false);
  readonly size = input('regular');
  readonly alt = input('');
  readonly loadFunc = input<() => void>();
  /** No address brought a picture. */
  readonly failed = output();

  /** What the record says of its picture. */
  private readonly own = computed((): Picture => {
    const [contact, club, conversation] = [this.contact(), this.club(), this.conversation()];
    const attachment = this.attachment();
    if (contact) {
      const { portraitSource: live, localPortraitSource: local } = contact;
      const rowRef = this.rowRef(this.collectionName(), contact, LocalImageField.localPortraitSource);
      return { live, local, rowRef };
    }
    if (club) {
      const { branding, groupIcon, localGroupIcon: local } = club;
      const rowRef = this.rowRef(StoreCollection.CLUBS, club, LocalImageField.localGroupIcon);
      return { live: branding?.logo || groupIcon, local, rowRef };
    }
    if (attachment) {
      const { sketchData, localAttachmentImg: local } = attachment;
      const field = LocalImageField.localAttachmentImg;
      const rowRef = conversation && {
        ...this.rowRef(StoreCollection.CONVERSATIONS, conversation, field),
        subRow: attachment,
        subModelName: 'attachment' as const,
      };
      return { live: sketchData?.imageSource, local, rowRef };
    }
    if (!conversation) return {};

    const { image: live, localImage: local } = conversation;
    const rowRef = this.rowRef(StoreCollection.CONVERSATIONS, conversation, LocalImageField.localImage);
    return { live, local, rowRef };
  });
  private readonly liveSource = computed(() => this.liveSourceChanger() ?? this.own().live);

  /** In the order in which they are tried; undefined while the device looks for a copy. */
  private readonly addresses = computed(() => {
    const live = this.liveSource();
    const sizes = live ? [live, otherThumbnail(live)] : [];
    if (this.proxy() && !this.notAvatar()) return sizes.map((path) => toProxyUrl(toMediaUrl(path)));

    const remote = sizes.map(toSafeImageUrl);
    const { live: ownLive, local } = this.own();
    // The row's copy is one of its own picture, and may be smaller than what is asked for.
    const copies = [
      remote[0]?.startsWith('http') ? this.fss.copyOf(remote[0])() : '',
      local && (!live || live === ownLive) ? this.fss.fileOf(local)() : '',
    ];
    if (copies.includes(undefined)) return undefined;
    return [...new Set([...copies, ...remote])].filter((address) => !!address);
  });
  /** What couldn't be had without a network is tried again once it is back. */
  private readonly attempt = linkedSignal({
    source: () => `${this.liveSource()} ${this.network.reconnectCount()}`,
    computation: () => 0,
  });

  /** Stays as long as the picture does: it would blink if the device's copy took its place once that is there. */
  protected readonly loaded = linkedSignal({
    source: () => this.liveSource() || this.own().local,
    computation: () => '',
  });
  protected readonly address = computed(() => this.loaded() || this.addresses()?.[this.attempt()]);
  protected readonly isStock = computed(() => isStockImage(this.liveSource()));

  constructor() {
    addIcons({ shieldOutline });
  }

  protected loadedStored(address: string): void {
    this.loaded.set(address);
    this.loadFunc()?.();
    const { live, rowRef } = this.own();
    const isOwn = !!live && address === toSafeImageUrl(live);
    if (!this.dontCache() && !this.proxy()) {
      this.fss.storeImageQueue(address, isOwn ? rowRef : undefined);
    }
  }

  protected tryNext(address: string): void {
    const live = this.liveSource();
    // A copy that can't be shown is fetched anew.
    if (live && !address.startsWith('http')) {
      void this.fss.deleteURLsFile(toSafeImageUrl(live));
    }
    this.loaded.set('');
    this.attempt.update((attempt) => attempt + 1);
    if (!this.address()) {
      this.failed.emit();
    }
  }

  private rowRef(collectionName: string, row: object, updateField: string): ImageRowRef {
    return { collectionName: collectionName as PictureCollection, row, updateField };
  }
}
