/*
 * Keeps the ordered list of a product's pictures while the user uploads, removes and drags them.
 * Each change ends in updatePictures, which hands the parent a new, renumbered array through the
 * two-way clubMedias model. Chosen files go from addMedia to uploadPictures, which runs them one
 * at a time under one AbortController per batch. Cancelling ends the batch at once, while the
 * upload in progress may still be winding down, so the steps of an upload check the signal after
 * waiting.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import { Component, computed, DestroyRef, inject, input, model, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { getThumbnailUrl } from '../data/product-picture';

const MAX_PICTURES = 5;

/** Lets the user add, remove and reorder the pictures of a product. Lists show only the first one. */
@Component({
  selector: 'app-product-images',
  imports: [ionic, CdkDrag, CdkDropList, TranslatePipe],
  templateUrl: './product-images.component.html',
  styleUrl: './product-images.component.css',
})
export class ProductImagesComponent {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly camera = inject(CameraService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);
  private readonly destroyRef = inject(DestroyRef);

  readonly clubMedias = model.required<ClubMedia[]>();
  /** Allows only one picture. */
  readonly single = input(false);
  /**
   * Emits true when a batch starts and false when it ends, also after a failure or a cancellation.
   */
  readonly uploading = output<boolean>();
  /** Emits the id of a stored picture that was removed. It is only deleted when the product is saved. */
  readonly removed = output<number>();

  /**
   * Undefined means that no upload is running, whereas 0 is an upload that has just begun.
   */
  protected readonly progress = signal<number | undefined>(undefined);
  private uploadController = new AbortController();
  /**
   * With several pictures allowed, adding stays possible at the limit, and choosePictures then
   * explains why no more fit.
   */
  protected readonly canAdd = computed(() => !this.single() || !this.clubMedias().length);

  protected readonly getPictureUrl = getThumbnailUrl;

  /** Opens the file chooser, unless the product already has as many pictures as it can have. */
  protected async choosePictures(fileInput: HTMLInputElement): Promise<void> {
    if (this.clubMedias().length >= MAX_PICTURES) {
      await this.showTooManyPictures();
    } else {
      await this.camera.chooseFilesIn(fileInput);
    }
  }

  protected async addMedia(fileInput: HTMLInputElement): Promise<void> {
    // The files are copied first, because clearing the input empties its file list. Clearing is
    // needed so that choosing the same file again triggers another change event.
    const files = [...(fileInput.files ?? [])];
    fileInput.value = '';
    const maxPictures = this.single() ? 1 : MAX_PICTURES;
    // With three pictures present and four files chosen, two places remain: the user sees the
    // message, and then the first two files are uploaded.
    const remainingCount = maxPictures - this.clubMedias().length;
    if (files.length > remainingCount) {
      await this.showTooManyPictures();
    }
    await this.uploadPictures(files.slice(0, remainingCount));
  }

  /** Uploads the files one after another, until all have arrived or the user cancels. */
  private async uploadPictures(files: readonly File[]): Promise<void> {
    this.uploading.emit(true);
    // An aborted controller can't be used again, so each batch gets a new one.
    this.uploadController = new AbortController();
    const { signal } = this.uploadController;
    const cancellation = new Promise((resolve) => signal.addEventListener('abort', resolve));
    try {
      for (const file of files) {
        if (!signal.aborted) {
          // The race lets the loop go on as soon as the user cancels, even if the upload itself
          // hangs, and the check above then skips the remaining files. A failed file doesn't stop
          // the batch, since uploadPicture handles its own errors.
          await Promise.race([this.uploadPicture(file, signal), cancellation]);
        }
      }
    } finally {
      this.progress.set(undefined);
      this.uploading.emit(false);
    }
  }

  /** Cancels the upload, which can take long on a bad connection. */
  protected cancelUpload(): void {
    this.uploadController.abort();
  }

  protected async removeMedia(picture: ClubMedia): Promise<void> {
    const { clubMediaId, originalFileName, totalStorageSize } = picture;
    const textKey = 'Vimbly.builder.components.editMedia.deleteAlert';
    const isConfirmed = await this.alerts.confirm(
      `${textKey}Header`,
      this.language.text(`${textKey}Message`, { fileName: originalFileName }),
      `${textKey}Delete`,
    );
    if (!isConfirmed) return;

    // A picture with a storage size counts as stored and is just reported to the parent. Others
    // are deleted right away, and stay in the list if that doesn't succeed.
    const isStored = totalStorageSize > 0;
    if (isStored) {
      this.removed.emit(clubMediaId);
    } else {
      const isDeleted = await this.deleteUnsavedPicture(clubMediaId);
      if (!isDeleted) return;
    }
    this.updatePictures(this.clubMedias().filter((otherPicture) => otherPicture !== picture));
  }

  protected reorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    // moveItemInArray changes the array in place, so it gets a copy and the value of the model
    // stays untouched. Dragging the first of A, B, C to the end gives B, C, A, numbered 0, 1, 2.
    const pictures = [...this.clubMedias()];
    moveItemInArray(pictures, previousIndex, currentIndex);
    this.updatePictures(pictures);
  }

  /** Stores the pictures, and numbers them in their new order. */
  private updatePictures(pictures: ClubMedia[]): void {
    this.clubMedias.set(pictures.map((picture, orderIndex) => ({ ...picture, orderIndex })));
  }

  private async uploadPicture(file: File, signal: AbortSignal): Promise<void> {
    this.progress.set(0);
    try {
      const upload = await this.clubMedia.uploadImgSelected(file, undefined, 'PRODUCT');
      // Returning normally here lets the batch continue with the next file.
      if (!upload) {
        void this.toasts.presentToast('productEditor.onlyImages');
        return;
      }
      // The user may have cancelled while the upload was being set up. The abort listener of
      // waitForUpload doesn't exist yet at that point, and adding it to an aborted signal would
      // not call it, so the upload is cancelled here.
      if (signal.aborted) {
        void this.clubMedia.cancelUpload(upload);
        return;
      }

      const picture = await this.waitForUpload(upload, signal);
      if (signal.aborted) return;

      if (picture) {
        // Reads the list again instead of using one from before the upload, so pictures removed or
        // reordered in the meantime stay that way.
        this.updatePictures([...this.clubMedias(), picture]);
      } else {
        // An empty error text also falls back to the general message.
        void this.toasts.presentToast(upload.error() || 'productEditor.notUploaded');
      }
    } catch (error) {
      // After a cancellation, errors are no news to the user and are not shown.
      if (signal.aborted) return;
      void this.toasts.presentToast(error instanceof Error ? error.message : 'productEditor.notUploaded');
    }
  }

  /** Shows the progress until the picture has arrived. Returns undefined if the upload fails. */
  private async waitForUpload(upload: ClubMediaUpload, signal: AbortSignal): Promise<ClubMedia | undefined> {
    const cancelUpload = () => void this.clubMedia.cancelUpload(upload);
    signal.addEventListener('abort', cancelUpload);
    const progressUpdates = upload
      .getUploadProgress()
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((fraction) => {
        // A late update after cancelling would bring the progress back, although uploadPictures
        // has already cleared it.
        if (!signal.aborted) {
          this.progress.set(fraction);
        }
      });
    const picture = await this.clubMedia.whenAddedOrCancelled(upload);
    progressUpdates.unsubscribe();
    signal.removeEventListener('abort', cancelUpload);
    return picture;
  }

  private async deleteUnsavedPicture(clubMediaId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    // Being offline counts as not deleted, so removeMedia keeps the picture in the list.
    if (offline) return false;

    const deletion = this.loader.withLoader(async () => {
      await this.clubMedia.rmClubMedia(clubMediaId);
      return true;
    });
    return toastOnError(this.toasts, deletion);
  }

  private showTooManyPictures(): Promise<void> {
    const maxPictures = this.single() ? 1 : MAX_PICTURES;
    const message = this.language.text('productEditor.tooMany', { count: maxPictures });
    return this.alerts.showMessage(undefined, message);
  }
}
