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
    return this.loadedMembers() && authorId > 0 ? this.addressBook.getContactSync(authorId) : undefined;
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
    if (!isFolder(item) || !item.contactLabelIds.length || (this.inModal() && !this.tile())) return undefined;
    return this.canAccess() && !this.isAdmin() ? 'lock-open-outline' : 'lock-closed';
  });
  protected readonly hasMenu = computed(() => {
    if (this.pack() || this.isBonus() || (this.inModal() && !(this.tile() && this.isFolder()))) return false;
    return this.isAdmin() || (this.isManager() && this.canAccess());
  });

  protected readonly thumbnail = linkedSignal(() => {
    const item = this.item();
    if (isFolder(item)) return this.pack()?.imageSrc;
    return isDocument(item) ? undefined : item.imageSource;
  });
  /** Documents that were uploaded as files look like a sheet of paper. */
  protected readonly isUploadedDocument = computed(() => {
    const item = this.item();
    return isDocument(item) && !!item.resourceLocation;
  });
  protected readonly documentFormat = computed(() => {
    const item = this.item();
    const [, kind = 'pdf'] = /\.(doc|xls)x?$/i.exec((isDocument(item) && item.resourceLocation) || '') ?? [];
    return kind.toUpperCase();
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
