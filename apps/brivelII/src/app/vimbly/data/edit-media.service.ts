import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ModalService } from '@app/shared/modal.service';
import { mediaName } from '@common/media';
import type { ClubMedia } from '@common/wire/media';
import type { VimblyMediaBase, VimblyMediaSettings } from '@common/wire/vimbly';
import { alignMedia, mediaMenu, mediaTools } from '../vimbly.screens';
import { findMediaProblem, type MediaToolsResult } from './media-item';

/**
 * The result of editing an item: `clubMedia` is an item to create a graphic from, `editedItem` was only edited, and
 * `without` is the id of a deleted item.
 */
export interface EditedMedia {
  clubMedia?: ClubMedia;
  editedItem?: ClubMedia;
  without?: number;
}

const modalStyle = { cssClass: 'mediaModal', backdropDismiss: false };

function toEditedMedia(result: MediaToolsResult | undefined): EditedMedia | undefined {
  const isItem = !!result && 'clubMediaId' in result;
  return isItem ? { editedItem: result } : result;
}

/** Edits and deletes items of the media library. */
@Service()
export class EditMediaService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modals = inject(ModalService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);

  /** Opens a menu for an item, beside the tapped element. */
  async editMedia(event: Event, item: ClubMedia): Promise<EditedMedia | undefined> {
    const choice = await this.modals.open(
      mediaMenu,
      { choices: ['create', 'editImage', 'delete'] },
      { openedBy: event },
    );
    if (choice === 'create') return { clubMedia: item };
    if (choice === 'editImage') return this.editClubMedia(item);
    if (choice !== 'delete') return undefined;

    const isDeleted = await this.deleteItems([item]);
    return isDeleted ? { without: item.clubMediaId } : undefined;
  }

  /** Returns false if the library doesn't accept the file. An alert then tells the user why, before any upload. */
  acceptsFile(file: File): boolean {
    const problem = findMediaProblem(file);
    if (problem) {
      const explanation = `${file.name}: ${this.language.text(problem)}`;
      void this.alerts.showMessage('mediaLibrary.notAdded', explanation);
    }
    return !problem;
  }

  /** Opens the tools for an item. With `fromWalkOn`, the background of a new video is removed immediately. */
  async editClubMedia(media: ClubMedia, fromWalkOn = false): Promise<EditedMedia | undefined> {
    const result = await this.modals.open(mediaTools, { media, fromWalkOn }, modalStyle);
    const editedMedia = toEditedMedia(result);
    // The user has filmed this video for a graphic, so return it as the item to create a graphic from.
    const videoForGraphic = fromWalkOn ? editedMedia?.editedItem : undefined;
    return videoForGraphic ? { clubMedia: videoForGraphic } : editedMedia;
  }

  /** Opens the tools for a video that the user has just recorded. */
  editRecording(recording: ClubMedia): Promise<EditedMedia | undefined> {
    return this.editClubMedia(recording, true);
  }

  /** Opens the tools for a new file. They also upload the file. */
  async uploadFile(file: File): Promise<EditedMedia | undefined> {
    const result = await this.modals.open(mediaTools, { file }, modalStyle);
    return toEditedMedia(result);
  }

  /** Opens the page to position an item. Returns the new settings, or undefined if the user cancels. */
  async alignMedia(
    clubMedia: ClubMedia,
    mediaSettings: VimblyMediaSettings,
    base?: VimblyMediaBase,
  ): Promise<VimblyMediaSettings | undefined> {
    const inputs = { clubMedia, mediaSettings, base };
    const result = await this.modals.open(alignMedia, inputs, modalStyle);
    return result?.updated;
  }

  /**
   * Deletes items after a confirmation. Returns true if they were deleted. Items that the club sells as products are
   * kept, and an alert names them.
   */
  async deleteItems(items: readonly ClubMedia[]): Promise<boolean> {
    const isConfirmed = await this.confirmDeletion(items);
    if (!isConfirmed) return false;
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const ids = items.map(({ clubMediaId }) => clubMediaId);
    const deletion = this.loader.withLoader(() => this.clubMedia.rmClubMedias(ids));
    const answer = await toastOnError(this.toasts, deletion);
    if (!answer) return false;

    const soldItems = items.filter(({ clubMediaId }) => answer.sold?.includes(clubMediaId));
    if (soldItems.length) {
      const explanation = this.language.text('mediaLibrary.sold', { count: soldItems.length });
      const message = [explanation, ...soldItems.map(mediaName)].join('\n');
      await this.alerts.showMessage('mediaLibrary.notDeleted', message);
    }
    return answer.removedAssets;
  }

  private confirmDeletion(items: readonly ClubMedia[]): Promise<boolean> {
    const texts = 'Vimbly.builder.components.editMedia';
    const question =
      items.length === 1
        ? this.language.text(`${texts}.deleteAlertMessage`, { fileName: items[0]?.originalFileName })
        : this.language.text(`${texts}.deleteAlertMessageMultiple`, { count: items.length });
    return this.alerts.confirm(
      `${texts}.deleteAlertHeader`,
      question,
      `${texts}.deleteAlertDelete`,
      `${texts}.deleteAlertCancel`,
    );
  }
}
