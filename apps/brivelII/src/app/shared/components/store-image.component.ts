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

interface StoredPicture {
  serverPath?: string;
  localPath?: string;
  /** The database record that contains `localPath`. */
  rowRef?: ImageRowRef;
}

/**
 * A picture of a member, a club or a chat. It uses the copy on the device if there is one, and loads the picture from
 * the server otherwise.
 */
@Component({
  selector: 'app-store-image',
  imports: [ionic],
  template: `
    @if (displayedUrl(); as address) {
      @if (notAvatar() && isStockPicture()) {
        <ion-icon name="shield-outline" />
      } @else {
        <img
          [src]="address"
          [alt]="alt()"
          [attr.crossorigin]="proxy() ? 'anonymous' : null"
          [class.img-loaded]="loadedUrl() === address"
          (load)="loadedStored(address)"
          (error)="tryNextUrl(address)"
        />
        @if (!notAvatar() && loadedUrl() !== address) {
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
  /** An attachment of a message. Set `conversation` to its chat, too. */
  readonly attachment = input<Attachment>();
  /** The database collection that contains the contact. The signed-in person is in the collection "user". */
  readonly collectionName = input<string>(StoreCollection.CONTACTS);
  /** The address of another picture, which replaces the one of the member, club or chat. */
  readonly liveSourceChanger = input<string>();
  /** Loads the picture through the server, so that the app can draw it on a canvas. */
  readonly proxy = input(false);
  /** Stores no copy on the device, for pictures that may still change, such as a logo that isn't saved yet. */
  readonly dontCache = input(false);
  /** Keeps the picture's aspect ratio, for example for a club's logo. */
  readonly notAvatar = input(false);
  readonly size = input('regular');
  readonly alt = input('');
  readonly loadFunc = input<() => void>();
  /** Emits if the picture can't be loaded from any address. */
  readonly failed = output();

  /** The picture of the member, club, chat or attachment, as their database record describes it. */
  private readonly recordPicture = computed((): StoredPicture => {
    const [contact, club, conversation] = [this.contact(), this.club(), this.conversation()];
    const attachment = this.attachment();
    if (contact) {
      const { portraitSource: live, localPortraitSource: local } = contact;
      const rowRef = this.createRowRef(this.collectionName(), contact, LocalImageField.localPortraitSource);
      return { serverPath: live, localPath: local, rowRef };
    }
    if (club) {
      const { branding, groupIcon, localGroupIcon: local } = club;
      const rowRef = this.createRowRef(StoreCollection.CLUBS, club, LocalImageField.localGroupIcon);
      return { serverPath: branding?.logo || groupIcon, localPath: local, rowRef };
    }
    if (attachment) {
      const { sketchData, localAttachmentImg: local } = attachment;
      const field = LocalImageField.localAttachmentImg;
      const rowRef = conversation && {
        ...this.createRowRef(StoreCollection.CONVERSATIONS, conversation, field),
        subRow: attachment,
        subModelName: 'attachment' as const,
      };
      return { serverPath: sketchData?.imageSource, localPath: local, rowRef };
    }
    if (!conversation) return {};

    const { image: live, localImage: local } = conversation;
    const rowRef = this.createRowRef(StoreCollection.CONVERSATIONS, conversation, LocalImageField.localImage);
    return { serverPath: live, localPath: local, rowRef };
  });
  private readonly liveSource = computed(() => this.liveSourceChanger() ?? this.recordPicture().serverPath);

  /**
   * The addresses from which the picture can be loaded, in the order in which they are tried. The list is undefined while
   * the app looks for a copy on the device.
   */
  private readonly candidateUrls = computed(() => {
    const live = this.liveSource();
    const sizes = live ? [live, otherThumbnail(live)] : [];
    if (this.proxy() && !this.notAvatar()) return sizes.map((path) => toProxyUrl(toMediaUrl(path)));

    const remote = sizes.map(toSafeImageUrl);
    const { serverPath: ownLive, localPath } = this.recordPicture();
    // The copy in the record comes last, because it may be smaller than necessary. It doesn't show a picture that
    // replaces the one of the record.
    const copies = [
      remote[0]?.startsWith('http') ? this.fss.copyOf(remote[0])() : '',
      localPath && (!live || live === ownLive) ? this.fss.fileOf(localPath)() : '',
    ];
    if (copies.includes(undefined)) return undefined;
    return [...new Set([...copies, ...remote])].filter((address) => !!address);
  });
  /** The index of the candidate URL that is tried. When the network is back, the first one is tried again. */
  private readonly candidateIndex = linkedSignal({
    source: () => `${this.liveSource()} ${this.network.reconnectCount()}`,
    computation: () => 0,
  });

  /**
   * The address from which the picture was loaded. It stays the same until there is another picture. If the app switched
   * to the copy on the device, the picture would flicker.
   */
  protected readonly loadedUrl = linkedSignal({
    source: () => this.liveSource() || this.recordPicture().localPath,
    computation: () => '',
  });
  protected readonly displayedUrl = computed(
    () => this.loadedUrl() || this.candidateUrls()?.[this.candidateIndex()],
  );
  protected readonly isStockPicture = computed(() => isStockImage(this.liveSource()));

  constructor() {
    addIcons({ shieldOutline });
  }

  protected loadedStored(address: string): void {
    this.loadedUrl.set(address);
    this.loadFunc()?.();
    const { serverPath, rowRef } = this.recordPicture();
    const isOwn = !!serverPath && address === toSafeImageUrl(serverPath);
    if (!this.dontCache() && !this.proxy()) {
      this.fss.storeImageQueue(address, isOwn ? rowRef : undefined);
    }
  }

  protected tryNextUrl(address: string): void {
    const live = this.liveSource();
    // Delete a copy that can't be displayed, so that it is downloaded again.
    if (live && !address.startsWith('http')) {
      void this.fss.deleteURLsFile(toSafeImageUrl(live));
    }
    this.loadedUrl.set('');
    this.candidateIndex.update((attempt) => attempt + 1);
    if (!this.displayedUrl()) {
      this.failed.emit();
    }
  }

  private createRowRef(collectionName: string, row: object, updateField: string): ImageRowRef {
    return { collectionName: collectionName as PictureCollection, row, updateField };
  }
}
