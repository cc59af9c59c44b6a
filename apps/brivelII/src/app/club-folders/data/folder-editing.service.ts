import { inject, Injectable } from '@angular/core';
import { shareWithMembers } from '@app/chats/chats.screens';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { FolderContents, SessionFolder } from '@common/wire/club-folders';
import { createFolder, lockFolder, moveToFolder, type NewFolder } from '../club-folders.screens';
import { findLostLocks, nameOf, teamsWithAccess } from './folder-view';
import { type FolderFile, FolderService, isFolder } from './folder.service';

export type FileMenuAction = 'share' | 'rename' | 'move' | 'lock' | 'delete';

/**
 * Lets administrators and managers change folders and files. Each action first asks for the details, and then shows a
 * loading indicator.
 */
@Injectable({ providedIn: 'root' })
export class FolderEditingService {
  private readonly alerts = inject(AlertsService);
  private readonly clubFolders = inject(ClubFolderService);
  private readonly folders = inject(FolderService);
  private readonly general = inject(GeneralModalService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  /**
   * Asks for the details of a new folder and creates it. If a first attempt has failed, `written` contains what the
   * person entered then.
   */
  async createFolder(parent: SessionFolder, written?: NewFolder): Promise<void> {
    const look = { cssClass: 'c-dialog', id: 'create-folder' };
    const wanted = await this.modals.open(createFolder, { parentId: parent.sessionFolderId, written }, look);
    if (!wanted?.folderName) return;

    const { folderName, contactLabelIds } = wanted;
    const folder = await this.showLoading('clubFolders.creating', () =>
      this.folders.addNewFolder(parent.sessionFolderId, folderName),
    );
    if (!folder) return this.createFolder(parent, wanted);
    if (!contactLabelIds.length) return;

    const lock = () =>
      this.showLoading('clubFolders.locking', () =>
        this.folders.setFolderIds(folder.sessionFolderId, contactLabelIds),
      );
    // Until the folder is locked, the whole club can open it. If locking fails, ask whether to try again.
    while (!(await lock())) {
      const message = this.language.text('clubFolders.stillOpen.message', { name: folderName });
      if (!(await this.alerts.confirm('clubFolders.stillOpen.header', message, 'Try again'))) return;
    }
  }

  async runMenuAction(
    action: FileMenuAction,
    item: SessionFolder | FolderFile,
    currentFolder: SessionFolder,
    folderDisplay: FolderContents,
  ): Promise<void> {
    if (action === 'share') {
      await this.general.shareThis(item, shareWithMembers);
    } else if (action === 'delete') {
      await this.deleteItem(item);
    } else if (action === 'move') {
      await this.moveItem(item, currentFolder, folderDisplay);
    } else if (isFolder(item)) {
      await (action === 'rename' ? this.updateName(item) : this.changeAccess(item));
    }
  }

  private async updateName(folder: SessionFolder, value = folder.folderName): Promise<void> {
    const field = { value, attributes: { maxlength: 120 } };
    const name = await this.alerts.prompt('clubFolders.rename', undefined, field, 'Save');
    if (!name || name === folder.folderName) return;
    const renamed = await this.showLoading('clubFolders.renaming', () =>
      this.folders.updateFolder(folder.sessionFolderId, name),
    );
    if (!renamed) {
      await this.updateName(folder, name);
    }
  }

  private async changeAccess(folder: SessionFolder, before = folder.contactLabelIds): Promise<void> {
    const contactLabelIds = await this.modals.open(lockFolder, { folder }, { cssClass: 'c-dialog' });
    if (!contactLabelIds) return;
    const locked = await this.showLoading('clubFolders.locking', () =>
      this.folders.setFolderIds(folder.sessionFolderId, contactLabelIds, before),
    );
    if (!locked) {
      await this.changeAccess({ ...folder, contactLabelIds }, before);
    }
  }

  private async moveItem(
    thingToMove: SessionFolder | FolderFile,
    currentFolder: SessionFolder,
    folderDisplay: FolderContents,
  ): Promise<void> {
    const answer = await this.modals.open(moveToFolder, { currentFolder, folderDisplay, thingToMove });
    if (!answer) return;

    const { newFolderId } = answer;
    if (!(await this.confirmNewReaders(thingToMove, newFolderId))) return;

    const moved = isFolder(thingToMove)
      ? await this.showLoading('clubFolders.movingFolder', () =>
          this.folders.moveFolder(thingToMove, newFolderId),
        )
      : await this.showLoading('clubFolders.movingFile', () =>
          this.folders.moveFile(thingToMove, newFolderId),
        );
    // The page of the folder to which something was moved may still be open below this one. Tell it to load its content
    // again.
    if (moved) {
      this.clubFolders.setUpdateParent(newFolderId);
    }
  }

  /**
   * If more people could open a file or folder after it is moved, asks whether this is intended. Returns false if the
   * person cancels, or if the locks can't be loaded.
   */
  private async confirmNewReaders(thing: SessionFolder | FolderFile, newFolderId: number): Promise<boolean> {
    const from = isFolder(thing) ? thing.parentSessionFolderId : thing.sessionFolderId;
    const [before, there] = [
      await this.folders.findLocksOnPath(from),
      await this.folders.findLocksOnPath(newFolderId),
    ];
    if (!before || !there) return false;

    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const after = isFolder(thing) && thing.contactLabelIds.length ? [...there, thing] : there;
    const lost = findLostLocks(before, after, labels);
    if (!lost.length) return true;

    const namesOf = (locks: SessionFolder[]) =>
      [...new Set(locks.flatMap((lock) => teamsWithAccess(lock, labels)))].map(({ name }) => name).join(', ');
    const names = { name: nameOf(thing), before: namesOf(lost), after: namesOf(after) };
    const question = this.language.text(`clubFolders.opened.${after.length ? 'others' : 'all'}`, names);
    return this.alerts.confirm('clubFolders.opened.header', question, 'clubFolders.opened.yes');
  }

  private async deleteItem(item: SessionFolder | FolderFile): Promise<void> {
    const name = nameOf(item) || this.language.text('clubFolders.untitled');
    const question = markup`<strong>${name}</strong>`;
    const header = isFolder(item) ? 'clubFolders.deleteFolder' : 'clubFolders.deleteFile';
    if (!(await this.alerts.confirm(header, question, 'Delete'))) return;
    if (!isFolder(item)) {
      await this.showLoading('clubFolders.deleting', () => this.folders.deleteFile(item));
      return;
    }

    const answer = await this.showLoading('clubFolders.deleting', () => this.folders.deleteFolder(item));
    if (!answer) return;
    if (answer.sessionEntityId) {
      await this.presentAlert('clubFolders.filesFound', 'clubFolders.filesFoundMsg');
    } else if (answer.subFolderIds?.length) {
      await this.presentAlert('clubFolders.subFolders', 'clubFolders.subFoldersMsg');
    }
  }

  /**
   * Shows a loading indicator until the work is done. Returns false if this takes too long, for example without a
   * connection. The work may still be completed later.
   */
  private async showLoading<T>(message: string, work: () => Promise<T>): Promise<T | false> {
    try {
      return await this.loader.withLoader(work, undefined, { message });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
      await this.toasts.presentToast(error.message);
      return false;
    }
  }

  private async presentAlert(header: string, message: string): Promise<void> {
    void this.alerts.showMessage(header, message);
  }
}
