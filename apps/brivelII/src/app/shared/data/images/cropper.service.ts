import { ElementRef, inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { uploadKind, uploadProblem, uploadProblemKey } from '@common/uploads';
import { ModalService } from '../../modal.service';
import { imageCrop } from '../../shared.screens';
import type { CropResult, ImagePurpose, Orientation } from './crop-delivery.service';

/** A file field of the screen, or files that were dropped on it. */
export type ChosenFiles = HTMLInputElement | ElementRef<HTMLInputElement> | { files: ArrayLike<File> };

/** Lets a person choose a picture, cut it to the shape that its place needs, and brings it there. */
@Injectable({ providedIn: 'root' })
export class CropperService {
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toast = inject(ToastService);

  /**
   * Answers what came of it (`whose` decides), "removeImage" when the person wants none any more, or nothing when they
   * turned back. `fileSelect` is a file field of the screen; without one the device asks by itself.
   */
  async getImage(
    fileSelect: ChosenFiles | undefined,
    id: number,
    title: string,
    width: number,
    height: number,
    whose: ImagePurpose,
    roundCrop = false,
    hasFileName = false,
    fileName?: string,
    orientation?: Orientation,
    _appName?: string,
    canRemove = false,
  ): Promise<CropResult | 'removeImage' | undefined> {
    const isDropped =
      !!fileSelect && !(fileSelect instanceof ElementRef) && !(fileSelect instanceof HTMLElement);
    const choice = isDropped ? 'dropped' : await this.ask(title, canRemove);
    if (!choice || choice === 'removeImage') return choice;
    if (choice === 'take' && !(await this.camera.mayTakePhotos(['camera']))) {
      await this.alerts.tell(undefined, 'crop.notAllowed');
      return undefined;
    }

    const file = isDropped
      ? fileSelect.files[0]
      : choice === 'take'
        ? (await this.camera.takePhoto())[0]
        : await this.choose(fileSelect);
    if (!file) return undefined;

    const fault = uploadKind(file.type) === 'image' ? uploadProblem(file.type, file.size) : 'type';
    if (fault) {
      const why = fault === 'type' ? 'crop.unreadable' : uploadProblemKey(fault, file.type);
      void this.toast.presentToastWithOptions(why);
      return undefined;
    }

    const myImage = URL.createObjectURL(file);
    try {
      const result = await this.modals.open(
        imageCrop,
        {
          whose,
          updateId: id,
          width,
          height,
          title,
          myImage,
          roundCrop,
          orientation,
          fileName: (hasFileName && fileName) || file.name,
        },
        { cssClass: 'image-crop-modal' },
      );
      return result && { ...result, fileName: file.name };
    } finally {
      URL.revokeObjectURL(myImage);
    }
  }

  /** Only where there is a choice. */
  private async ask(
    title: string,
    canRemove: boolean,
  ): Promise<'choose' | 'take' | 'removeImage' | undefined> {
    const hasCamera = matchMedia('(pointer: coarse)').matches;
    if (!canRemove && !hasCamera) return 'choose';
    return this.sheets.ask(title, {
      choose: 'crop.choose',
      take: hasCamera ? 'crop.take' : undefined,
      removeImage: canRemove ? { text: 'crop.remove', role: 'destructive' } : undefined,
    });
  }

  private async choose(
    fileSelect: HTMLInputElement | ElementRef<HTMLInputElement> | undefined,
  ): Promise<File | undefined> {
    const field = fileSelect instanceof ElementRef ? fileSelect.nativeElement : fileSelect;
    if (!field) return (await this.camera.chooseFiles())[0];

    // Otherwise the same file again would be no change.
    field.value = '';
    const chosen = new Promise<File | undefined>((resolve) => {
      field.addEventListener('change', () => resolve(field.files?.[0]), { once: true });
      field.addEventListener('cancel', () => resolve(undefined), { once: true });
    });
    field.click();
    return chosen;
  }
}
