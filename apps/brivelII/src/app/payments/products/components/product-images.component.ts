import { CdkDrag, type CdkDragDrop, CdkDropList, moveItemInArray } from '@angular/cdk/drag-drop';
import { Component, computed, DestroyRef, inject, input, model, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';

const MOST = 5;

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
  private readonly clubMedia = inject(ClubMediaService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);
  private readonly destroyRef = inject(DestroyRef);

  readonly clubMedias = model.required<ClubMedia[]>();
  /** Allows only one picture. */
  readonly single = input(false);
  readonly uploading = output<boolean>();
  /** Emits the id of a stored picture that was removed. It is only deleted when the product is saved. */
  readonly removed = output<number>();

  protected readonly progress = signal<number | undefined>(undefined);
  private onItsWay = new AbortController();
  protected readonly canAdd = computed(() => !this.single() || !this.clubMedias().length);

  protected picture({ thumbsDirectory, mimeType, originalFileLocation }: ClubMedia): string {
    const path = mimeType.includes('svg') ? originalFileLocation : `${thumbsDirectory}/b.png`;
    return `${Environment.mediaStorage}/${path}`;
  }

  protected async choose(field: HTMLInputElement): Promise<void> {
    if (this.clubMedias().length >= MOST) {
      await this.tooManyAlert();
    } else {
      field.click();
    }
  }

  protected async addMedia(field: HTMLInputElement): Promise<void> {
    const files = [...(field.files ?? [])];
    field.value = '';
    const room = (this.single() ? 1 : MOST) - this.clubMedias().length;
    if (files.length > room) {
      await this.tooManyAlert();
    }
    this.uploading.emit(true);
    this.onItsWay = new AbortController();
    const { signal } = this.onItsWay;
    const givenUp = new Promise((resolve) => signal.addEventListener('abort', resolve));
    try {
      for (const file of files.slice(0, room)) {
        if (!signal.aborted) {
          await Promise.race([this.add(file, signal), givenUp]);
        }
      }
    } finally {
      this.progress.set(undefined);
      this.uploading.emit(false);
    }
  }

  /** Cancels the upload, which can take long on a bad connection. */
  protected giveUp(): void {
    this.onItsWay.abort();
  }

  protected async removeMedia(item: ClubMedia): Promise<void> {
    const { clubMediaId, originalFileName, totalStorageSize } = item;
    const keys = 'Vimbly.builder.components.editMedia.deleteAlert';
    const isSure = await this.alerts.confirm(
      `${keys}Header`,
      this.language.text(`${keys}Message`, { fileName: originalFileName }),
      `${keys}Delete`,
    );
    if (!isSure) return;

    if (totalStorageSize > 0) {
      this.removed.emit(clubMediaId);
    } else if (!(await this.discard(clubMediaId))) return;
    this.publish(this.clubMedias().filter((other) => other !== item));
  }

  protected reorder({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    const list = [...this.clubMedias()];
    moveItemInArray(list, previousIndex, currentIndex);
    this.publish(list);
  }

  private publish(list: ClubMedia[]): void {
    this.clubMedias.set(list.map((item, orderIndex) => ({ ...item, orderIndex })));
  }

  private async add(file: File, signal: AbortSignal): Promise<void> {
    this.progress.set(0);
    try {
      const upload = await this.clubMedia.uploadImgSelected(file, undefined, 'PRODUCT');
      if (!upload) return void this.toasts.presentToast('productEditor.onlyImages');
      if (signal.aborted) return void this.clubMedia.cancelUpload(upload);
      const stop = () => void this.clubMedia.cancelUpload(upload);
      signal.addEventListener('abort', stop);
      const progress = upload
        .getUploadProgress()
        .pipe(takeUntilDestroyed(this.destroyRef))
        .subscribe((fraction) => !signal.aborted && this.progress.set(fraction));
      const stored = await this.clubMedia.whenAddedOrCancelled(upload);
      progress.unsubscribe();
      signal.removeEventListener('abort', stop);
      if (signal.aborted) return;
      if (!stored) return void this.toasts.presentToast(upload.error() || 'productEditor.notUploaded');
      this.publish([...this.clubMedias(), stored]);
    } catch (error) {
      if (signal.aborted) return;
      void this.toasts.presentToast(error instanceof Error ? error.message : 'productEditor.notUploaded');
    }
  }

  private async discard(clubMediaId: number): Promise<boolean> {
    if ((await this.offlineCheck.checkNow()).offline) return false;
    const deletion = this.loader.withLoader(async () => {
      await this.clubMedia.rmClubMedia(clubMediaId);
      return true;
    });
    return toastOnError(this.toasts, deletion);
  }

  private tooManyAlert(): Promise<void> {
    const message = this.language.text('productEditor.tooMany', { count: this.single() ? 1 : MOST });
    return this.alerts.showMessage(undefined, message);
  }
}
