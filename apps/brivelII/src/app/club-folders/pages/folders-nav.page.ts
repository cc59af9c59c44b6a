import { Component, computed, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { FolderFile } from '../data/folder.service';
import { ClubFoldersComponent } from './club-folders.page';

/**
 * The club's documents, as a page or in a modal to choose a file. In the modal, each folder opens on top of the
 * previous one.
 */
@Component({
  selector: 'app-folders-nav',
  imports: [ionic],
  template: `<ion-nav id="foldersPage" [root]="page" [rootParams]="inputs()" />`,
})
export class FoldersNavComponent extends ModalScreen<FolderFile> {
  readonly inModal = input(false);
  /** The id of the folder, taken from the URL. */
  readonly folderId = input<string>();

  protected readonly page = ClubFoldersComponent;
  protected readonly inputs = computed(() => ({
    inModal: !!this.inModal(),
    folderId: Number(this.folderId()) || 0,
  }));
}
