import { inject, Service } from '@angular/core';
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
import type { ContactLabel } from '@common/wire/contacts';
import { createFolder, lockFolder, moveToFolder, type NewFolder } from '../club-folders.screens';
import { findLostLocks, nameOf, teamsWithAccess } from './folder-view';
import { type FolderFile, FolderService, isFolder } from './folder.service';

export type FileMenuAction = 'share' | 'rename' | 'move' | 'lock' | 'delete';

/**
 * Lets administrators and managers change folders and files. Each action first asks for the details, and then shows a
 * loading indicator.
 */
@Service()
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
   * Asks for the details of a new folder and creates it. If a first attempt has failed, `previousInput` contains what
   * the person entered then.
   */
  async createFolder(parent: SessionFolder, previousInput?: NewFolder): Promise<void> {
    const parentId = parent.sessionFolderId;
    const dialogStyle = { cssClass: 'c-dialog', id: 'create-folder' };
    const input = await this.modals.open(createFolder, { parentId, previousInput }, dialogStyle);
    if (!input?.folderName) return;

    const folder = await this.showLoading('clubFolders.creating', () =>
      this.folders.addNewFolder(parentId, input.folderName),
    );
    if (!folder) {
      await this.createFolder(parent, input);
    } else if (input.contactLabelIds.length) {
      await this.lockNewFolder(folder, input.contactLabelIds);
    }
  }

  /** Until the folder is locked, the whole club can open it. If locking fails, this asks whether to try again. */
  private async lockNewFolder(folder: SessionFolder, teamIds: number[]): Promise<void> {
    const isLocked = await this.showLoading('clubFolders.locking', () =>
      this.folders.setFolderIds(folder.sessionFolderId, teamIds),
    );
    if (isLocked) return;

    const message = this.language.text('clubFolders.stillOpen.message', { name: folder.folderName });
    const triesAgain = await this.alerts.confirm('clubFolders.stillOpen.header', message, 'Try again');
    if (triesAgain) {
      await this.lockNewFolder(folder, teamIds);
    }
  }

  async runMenuAction(
    action: FileMenuAction,
    item: SessionFolder | FolderFile,
    currentFolder: SessionFolder,
    folderDisplay: FolderContents,
  ): Promise<void> {
    if (action === 'share') {
      const { shareWithMembers } = await import('@app/chats/chats.screens');
      await this.general.shareThis(item, shareWithMembers);
    } else if (action === 'delete') {
      await this.deleteItem(item);
    } else if (action === 'move') {
      await this.moveItem(item, currentFolder, folderDisplay);
    } else if (isFolder(item) && action === 'rename') {
      await this.updateName(item);
    } else if (isFolder(item) && action === 'lock') {
      await this.changeAccess(item);
    }
  }

  /** Asks for a new name. If saving it fails, the person can try again with the same name. */
  private async updateName(folder: SessionFolder, suggestedName = folder.folderName): Promise<void> {
    const field = { value: suggestedName, attributes: { maxlength: 120 } };
    const newName = await this.alerts.prompt('clubFolders.rename', undefined, field, 'Save');
    if (!newName || newName === folder.folderName) return;

    const isRenamed = await this.showLoading('clubFolders.renaming', () =>
      this.folders.updateFolder(folder.sessionFolderId, newName),
    );
    if (!isRenamed) {
      await this.updateName(folder, newName);
    }
  }

  /** Asks which teams may open the folder. If saving them fails, the person can try again with the same teams. */
  private async changeAccess(folder: SessionFolder, previousTeamIds = folder.contactLabelIds): Promise<void> {
    const selectedTeamIds = await this.modals.open(lockFolder, { folder }, { cssClass: 'c-dialog' });
    if (!selectedTeamIds) return;

    const isSaved = await this.showLoading('clubFolders.locking', () =>
      this.folders.setFolderIds(folder.sessionFolderId, selectedTeamIds, previousTeamIds),
    );
    if (!isSaved) {
      await this.changeAccess({ ...folder, contactLabelIds: selectedTeamIds }, previousTeamIds);
    }
  }

  private async moveItem(
    thingToMove: SessionFolder | FolderFile,
    currentFolder: SessionFolder,
    folderDisplay: FolderContents,
  ): Promise<void> {
    const selection = await this.modals.open(moveToFolder, { currentFolder, folderDisplay, thingToMove });
    if (!selection) return;

    const { newFolderId } = selection;
    const isConfirmed = await this.confirmNewReaders(thingToMove, newFolderId);
    if (!isConfirmed) return;

    const isMoved = isFolder(thingToMove)
      ? await this.showLoading('clubFolders.movingFolder', () =>
          this.folders.moveFolder(thingToMove, newFolderId),
        )
      : await this.showLoading('clubFolders.movingFile', () =>
          this.folders.moveFile(thingToMove, newFolderId),
        );
    // The page of the folder to which something was moved may still be open below this one. Tell it to load its content
    // again.
    if (isMoved) {
      this.clubFolders.setUpdateParent(newFolderId);
    }
  }

  /**
   * If more people could open a file or folder after it is moved, asks whether this is intended. Returns false if the
   * person cancels, or if the locks can't be loaded.
   */
  private async confirmNewReaders(
    thingToMove: SessionFolder | FolderFile,
    newFolderId: number,
  ): Promise<boolean> {
    const currentFolderId = isFolder(thingToMove)
      ? thingToMove.parentSessionFolderId
      : thingToMove.sessionFolderId;
    const currentLocks = await this.folders.findLocksOnPath(currentFolderId);
    const newLocks = await this.folders.findLocksOnPath(newFolderId);
    if (!currentLocks || !newLocks) return false;

    const hasOwnLock = isFolder(thingToMove) && thingToMove.contactLabelIds.length > 0;
    if (hasOwnLock) {
      newLocks.push(thingToMove);
    }
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const lostLocks = findLostLocks(currentLocks, newLocks, labels);
    if (!lostLocks.length) return true;

    const question = this.language.text(
      newLocks.length ? 'clubFolders.opened.others' : 'clubFolders.opened.all',
      {
        name: nameOf(thingToMove),
        before: namesOfTeamsWithAccess(lostLocks, labels),
        after: namesOfTeamsWithAccess(newLocks, labels),
      },
    );
    return this.alerts.confirm('clubFolders.opened.header', question, 'clubFolders.opened.yes');
  }

  private async deleteItem(item: SessionFolder | FolderFile): Promise<void> {
    const name = nameOf(item) || this.language.text('clubFolders.untitled');
    const message = markup`<strong>${name}</strong>`;
    const header = isFolder(item) ? 'clubFolders.deleteFolder' : 'clubFolders.deleteFile';
    const isConfirmed = await this.alerts.confirm(header, message, 'Delete');
    if (!isConfirmed) return;

    if (isFolder(item)) {
      await this.deleteFolder(item);
    } else {
      await this.showLoading('clubFolders.deleting', () => this.folders.deleteFile(item));
    }
  }

  /** Deletes a folder. If it isn't empty, the person is told what it still contains. */
  private async deleteFolder(folder: SessionFolder): Promise<void> {
    const result = await this.showLoading('clubFolders.deleting', () => this.folders.deleteFolder(folder));
    if (!result) return;

    const hasFiles = !!result.sessionEntityId;
    const hasSubfolders = !!result.subFolderIds?.length;
    if (hasFiles) {
      await this.presentAlert('clubFolders.filesFound', 'clubFolders.filesFoundMsg');
    } else if (hasSubfolders) {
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

function namesOfTeamsWithAccess(lockedFolders: SessionFolder[], labels: ContactLabel[]): string {
  const teams = new Set(lockedFolders.flatMap((folder) => teamsWithAccess(folder, labels)));
  return [...teams].map(({ name }) => name).join(', ');
}
