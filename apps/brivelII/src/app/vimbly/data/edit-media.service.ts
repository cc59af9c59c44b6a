import { inject, Injectable } from '@angular/core';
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
import { findMediaProblem } from './media-item';

/**
 * The result of editing an item: `clubMedia` to create a graphic from, `done` if it was edited, or the id of an item
 * that was deleted.
 */
export interface EditedMedia {
  clubMedia?: ClubMedia;
  done?: ClubMedia;
  without?: number;
}

/** Edits and deletes items of the media library. */
@Injectable({ providedIn: 'root' })
export class EditMediaService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly media = inject(ClubMediaService);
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
    if (choice === 'delete')
      return (await this.deleteItems([item])) ? { without: item.clubMediaId } : undefined;
    return choice === 'editImage' ? this.editClubMedia(item) : undefined;
  }

  /** Returns false if the library doesn't accept the file. The person sees the reason before the upload starts. */
  acceptsFile(file: File): boolean {
    const fault = findMediaProblem(file);
    if (fault) {
      void this.alerts.showMessage('mediaLibrary.notAdded', `${file.name}: ${this.language.text(fault)}`);
    }
    return !fault;
  }

  /** Opens the tools for an item. The background of a walk-on video is removed immediately. */
  async editClubMedia(media: ClubMedia, fromWalkOn = false): Promise<EditedMedia | undefined> {
    const result = await this.modals.open(
      mediaTools,
      { media, fromWalkOn },
      { cssClass: 'mediaModal', backdropDismiss: false },
    );
    if (!result || !('clubMediaId' in result)) return result;
    return fromWalkOn ? { clubMedia: result } : { done: result };
  }

  /** Opens the page to position an item. Returns the new settings, or undefined if the person cancels. */
  async alignMedia(
    clubMedia: ClubMedia,
    mediaSettings: VimblyMediaSettings,
    base?: VimblyMediaBase,
  ): Promise<VimblyMediaSettings | undefined> {
    const look = { cssClass: 'mediaModal', backdropDismiss: false };
    return (await this.modals.open(alignMedia, { clubMedia, mediaSettings, base }, look))?.updated;
  }

  /**
   * Deletes items after a confirmation. Returns true if they were deleted. Items that are still in use are kept, and
   * the person is told about them.
   */
  async deleteItems(items: readonly ClubMedia[]): Promise<boolean> {
    const [first] = items;
    const texts = 'Vimbly.builder.components.editMedia';
    const message =
      items.length === 1
        ? this.language.text(`${texts}.deleteAlertMessage`, { fileName: first?.originalFileName })
        : this.language.text(`${texts}.deleteAlertMessageMultiple`, { count: items.length });
    const isMeant = await this.alerts.confirm(
      `${texts}.deleteAlertHeader`,
      message,
      `${texts}.deleteAlertDelete`,
      `${texts}.deleteAlertCancel`,
    );
    if (!isMeant || (await this.offlineCheck.checkNow()).offline) return false;

    const ids = items.map(({ clubMediaId }) => clubMediaId);
    const deletion = this.loader.withLoader(() => this.media.rmClubMedias(ids));
    const answer = await toastOnError(this.toasts, deletion);
    if (!answer) return false;

    const soldItems = items.filter(({ clubMediaId }) => answer.sold?.includes(clubMediaId));
    if (soldItems.length) {
      const why = this.language.text('mediaLibrary.sold', { count: soldItems.length });
      await this.alerts.showMessage('mediaLibrary.notDeleted', [why, ...soldItems.map(mediaName)].join('\n'));
    }
    return answer.removedAssets;
  }
}
