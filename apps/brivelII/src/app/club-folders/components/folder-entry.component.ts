import { Component, computed, inject, input, linkedSignal, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { FreeFolderPack } from '@app/shared/data/club-folder.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName } from '@common/members';
import { TranslatePipe } from '@ngx-translate/core';
import { type FolderItem, nameOf } from '../data/folder-view';
import { isDocument, isFolder } from '../data/folder.service';

/** A folder, document, photo or video, as a row of a list or as a tile. */
@Component({
  selector: 'app-folder-entry',
  imports: [ionic, TranslatePipe, UserImageComponent],
  templateUrl: './folder-entry.component.html',
  styleUrl: './folder-entry.component.css',
  host: { '[class.tile]': 'tile()' },
})
export class FolderEntryComponent {
  private readonly addressBook = inject(AddressBookService);

  readonly item = input.required<FolderItem>();
  readonly tile = input(false);
  readonly canAccess = input(true);
  readonly isAdmin = input(false);
  readonly isManager = input(false);
  readonly inModal = input(false);
  /** Whether the entry is inside a free folder, whose content comes from Brivel and can't be changed. */
  readonly isBonus = input(false);
  /** If this entry is a free folder from Brivel, the data of this folder. */
  readonly pack = input<FreeFolderPack>();
  readonly opened = output();
  readonly menu = output<Event>();

  private readonly loadedMembers = toSignal(this.addressBook.viewAddressBook);
  protected readonly author = computed(() => {
    const { authorId } = this.item();
    const areMembersLoaded = !!this.loadedMembers();
    return areMembersLoaded && authorId > 0 ? this.addressBook.getContactSync(authorId) : undefined;
  });
  protected readonly authorName = computed(() => {
    const { firstName, lastName } = this.author() ?? {};
    return firstName && lastName ? fullName({ firstName, lastName }) : '';
  });

  protected readonly name = computed(() => nameOf(this.item()));
  protected readonly isFolder = computed(() => isFolder(this.item()));
  protected readonly date = computed(() => {
    const item = this.item();
    return isFolder(item) ? undefined : item.madeDateDisplay;
  });
  protected readonly canOpen = computed(() => this.canAccess() || this.isAdmin());
  /**
   * The icon of a locked folder. Members who may open the folder see an open lock. Administrators and everybody else
   * see a closed one.
   */
  protected readonly lockIcon = computed(() => {
    const item = this.item();
    const isLocked = isFolder(item) && item.contactLabelIds.length > 0;
    const isRowInModal = this.inModal() && !this.tile();
    if (!isLocked || isRowInModal) return undefined;

    const isOpenToMember = this.canAccess() && !this.isAdmin();
    return isOpenToMember ? 'lock-open-outline' : 'lock-closed';
  });
  protected readonly hasMenu = computed(() => {
    const isFromBrivel = !!this.pack() || this.isBonus();
    const isFolderTile = this.isFolder() && this.tile();
    if (isFromBrivel || (this.inModal() && !isFolderTile)) return false;

    const isManagerWithAccess = this.isManager() && this.canAccess();
    return this.isAdmin() || isManagerWithAccess;
  });

  protected readonly thumbnail = linkedSignal(() => {
    const item = this.item();
    if (isFolder(item)) return this.pack()?.imageSrc;
    return isDocument(item) ? undefined : item.imageSource;
  });
  /** Whether the entry is an uploaded file and not a link to a web page. It then has the icon of a document. */
  protected readonly isUploadedDocument = computed(() => {
    const item = this.item();
    return isDocument(item) && !!item.resourceLocation;
  });
  protected readonly documentFormat = computed(() => {
    const item = this.item();
    const path = isDocument(item) ? item.resourceLocation : undefined;
    const [, format = 'pdf'] = /\.(csv|doc|xls)x?$/i.exec(path ?? '') ?? [];
    return format.toUpperCase();
  });
  protected readonly isVideo = computed(() => {
    const item = this.item();
    return 'mimeType' in item && item.mimeType.startsWith('video');
  });
  protected readonly icon = computed(() => {
    const item = this.item();
    if (isFolder(item)) return 'folder';
    if (isDocument(item)) return 'document-outline';
    return this.isVideo() ? 'videocam-outline' : 'image-outline';
  });
}
