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

interface ConversationPicture {
  conversationId?: number;
  image?: string;
  localImage?: string;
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
  private readonly files = inject(FileStoreService);
  private readonly network = inject(NetworkService);

  readonly contact = input<Partial<Contact>>();
  readonly club = input<Partial<ClubRecord>>();
  readonly conversation = input<ConversationPicture>();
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
    const contact = this.contact();
    const club = this.club();
    const attachment = this.attachment();
    const conversation = this.conversation();
    if (contact) return this.getContactPicture(contact);
    if (club) return this.getClubPicture(club);
    if (attachment) return this.getAttachmentPicture(attachment);
    if (conversation) return this.getConversationPicture(conversation);
    return {};
  });
  private readonly liveSource = computed(() => this.liveSourceChanger() ?? this.recordPicture().serverPath);

  /**
   * The addresses from which the picture can be loaded, in the order in which they are tried. The list is undefined while
   * the app looks for a copy on the device.
   */
  private readonly candidateUrls = computed(() => {
    const serverPath = this.liveSource();
    const serverPaths = serverPath ? [serverPath, otherThumbnail(serverPath)] : [];
    const usesProxy = this.proxy() && !this.notAvatar();
    if (usesProxy) return serverPaths.map((path) => toProxyUrl(toMediaUrl(path)));

    const serverUrls = serverPaths.map(toSafeImageUrl);
    const [firstServerUrl] = serverUrls;
    const downloadedCopy = firstServerUrl?.startsWith('http')
      ? this.files.localPictureUrl(firstServerUrl)()
      : '';

    // The record may also have a copy. It comes second, because it may be smaller than necessary. It can't be used if
    // `liveSourceChanger` asks for another picture.
    const { serverPath: recordServerPath, localPath } = this.recordPicture();
    const isRecordPicture = !serverPath || serverPath === recordServerPath;
    const recordCopy = localPath && isRecordPicture ? this.files.localFileUrl(localPath)() : '';

    const isLookingForCopy = downloadedCopy === undefined || recordCopy === undefined;
    if (isLookingForCopy) return undefined;

    const urls = [downloadedCopy, recordCopy, ...serverUrls].filter((url) => !!url);
    return [...new Set(urls)];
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

  protected loadedStored(imageUrl: string): void {
    this.loadedUrl.set(imageUrl);
    this.loadFunc()?.();
    if (this.dontCache() || this.proxy()) return;

    const { serverPath, rowRef } = this.recordPicture();
    const isRecordPicture = !!serverPath && imageUrl === toSafeImageUrl(serverPath);
    this.files.storeImageQueue(imageUrl, isRecordPicture ? rowRef : undefined);
  }

  protected tryNextUrl(failedUrl: string): void {
    const serverPath = this.liveSource();
    const isCopyOnDevice = !failedUrl.startsWith('http');
    if (serverPath && isCopyOnDevice) {
      // Delete a copy that can't be displayed, so that it is downloaded again.
      void this.files.deleteURLsFile(toSafeImageUrl(serverPath));
    }
    this.loadedUrl.set('');
    this.candidateIndex.update((index) => index + 1);
    const hasNoMoreUrls = !this.displayedUrl();
    if (hasNoMoreUrls) {
      this.failed.emit();
    }
  }

  private getContactPicture(contact: Partial<Contact>): StoredPicture {
    const rowRef = this.createRowRef(this.collectionName(), contact, LocalImageField.localPortraitSource);
    return { serverPath: contact.portraitSource, localPath: contact.localPortraitSource, rowRef };
  }

  private getClubPicture(club: Partial<ClubRecord>): StoredPicture {
    const serverPath = club.branding?.logo || club.groupIcon;
    const rowRef = this.createRowRef(StoreCollection.CLUBS, club, LocalImageField.localGroupIcon);
    return { serverPath, localPath: club.localGroupIcon, rowRef };
  }

  private getConversationPicture(conversation: ConversationPicture): StoredPicture {
    const rowRef = this.createRowRef(StoreCollection.CONVERSATIONS, conversation, LocalImageField.localImage);
    return { serverPath: conversation.image, localPath: conversation.localImage, rowRef };
  }

  /** The database has no records for attachments. They are a part of their conversation's record. */
  private getAttachmentPicture(attachment: Attachment): StoredPicture {
    const serverPath = attachment.sketchData?.imageSource;
    const localPath = attachment.localAttachmentImg;
    const conversation = this.conversation();
    if (!conversation) return { serverPath, localPath };

    const field = LocalImageField.localAttachmentImg;
    const conversationRef = this.createRowRef(StoreCollection.CONVERSATIONS, conversation, field);
    const rowRef = { ...conversationRef, subRow: attachment, subModelName: 'attachment' as const };
    return { serverPath, localPath, rowRef };
  }

  private createRowRef(collectionName: string, row: object, updateField: string): ImageRowRef {
    return { collectionName: collectionName as PictureCollection, row, updateField };
  }
}
