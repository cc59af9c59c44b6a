/*
 * Keeps one folder open at a time and closes with the id of the folder that the person settles on.
 * `openFolder` is the centre: it starts from the inputs, `loadFolder` replaces it, and the lists
 * and flags are computed from it. The move itself is left to the opener, which gets only the id.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName } from '@common/members';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import { TranslatePipe } from '@ngx-translate/core';
import { isFolderEmpty } from '../data/folder-view';
import { type FolderFile, FolderService, isDocument, isFolder } from '../data/folder.service';

/** Lets people go through the folders and choose one to which something is moved. */
@Component({
  selector: 'app-move-to-folder',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './move-to-folder.page.html',
  styleUrl: './move-to-folder.page.css',
})
export class MoveToFolderComponent extends ModalScreen<{ newFolderId: number }> {
  private readonly addressBook = inject(AddressBookService);
  private readonly folders = inject(FolderService);

  readonly currentFolder = input.required<SessionFolder>();
  readonly folderDisplay = input.required<FolderContents>();
  readonly thingToMove = input.required<SessionFolder | FolderFile>();

  /**
   * The folder and its contents share one signal, so they change together and the title can't
   * belong to another folder than the list. The first folder comes from the inputs and needs no
   * request.
   */
  protected readonly openFolder = linkedSignal(() => ({
    folder: this.currentFolder(),
    ...this.folderDisplay(),
  }));
  protected readonly files = computed(() => [...this.openFolder().sessions, ...this.openFolder().media]);
  protected readonly isEmpty = computed(() => isFolderEmpty(this.openFolder()));
  protected readonly isCurrentFolder = computed(
    () => this.openFolder().folder.sessionFolderId === this.currentFolder().sessionFolderId,
  );
  private readonly loadedMembers = toSignal(this.addressBook.viewAddressBook);

  protected readonly loadFolder = new Task(async (folderId: number) => {
    // The two requests don't depend on each other, so they run at the same time. If either
    // rejects, nothing is set.
    const [{ folder }, { docs }] = await Promise.all([
      this.folders.findFolder(folderId),
      this.folders.getFoldersGetFresh(folderId),
    ]);
    // If the folder isn't found, the one that was open stays.
    if (folder) {
      this.openFolder.set({ folder, ...docs });
    }
  });

  protected isMoved(folder: SessionFolder): boolean {
    const movedThing = this.thingToMove();
    // Files can be moved too, so the type is checked before the ids are compared. For a file the
    // answer is false for every folder.
    return isFolder(movedThing) && movedThing.sessionFolderId === folder.sessionFolderId;
  }

  protected authorName({ authorId }: SessionFolder): string {
    // Reading this signal makes the template ask again once the address book has arrived. Until
    // then, and for an unknown author, the name is empty.
    const areMembersLoaded = !!this.loadedMembers();
    const author = areMembersLoaded ? this.addressBook.getContactSync(authorId) : undefined;
    return author ? fullName(author) : '';
  }

  protected iconOf(file: FolderFile): string {
    return isDocument(file) ? 'document-outline' : 'image-outline';
  }

  protected moveHere(): void {
    void this.close({ newFolderId: this.openFolder().folder.sessionFolderId });
  }
}
